import type { IdentityStatus, PublishStatus } from "@/store/identity";

/** A relay turns away whom it doesn't know, so a registration under way comes first. */
export const shouldConnectSocket = (state: {
  hasIdentity: boolean;
  identityStatus: IdentityStatus;
  publishStatus: PublishStatus;
  duressActive: boolean;
}): boolean =>
  !state.duressActive &&
  state.hasIdentity &&
  state.identityStatus === "ready" &&
  state.publishStatus !== "publishing";
