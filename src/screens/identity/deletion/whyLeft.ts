import i18n from "@/i18n";

const NO_KEY: ReadonlySet<string> = new Set([
  "no identity",
  "unknown account id",
  "signing key not on this device",
]);

/** Why an account may still be on its relay, in words that stand within a sentence. */
export function whyLeft(error: string): string {
  if (error.startsWith("network error")) return i18n.t("deleteAccount.reasonOffline");
  return i18n.t(`deleteAccount.${NO_KEY.has(error) ? "reasonNoKey" : "reasonUnknown"}`);
}
