import { NTFY_PACKAGE } from "@/config";
import type { TorSioSocket } from "@/net/torSocket";
import { unifiedPush } from "@/platform/unifiedPush";
import { isText } from "@/utils/json";

/** Wake-ups by another app of the user's choice, without a push service of the phone's maker. */

interface Binding {
  socket: TorSioSocket;
  mailboxId: string;
  /** The endpoint that the relay has been told of. */
  told?: string;
}

const NAMES: Readonly<Record<string, string>> = {
  [NTFY_PACKAGE]: "ntfy",
  "org.unifiedpush.distributor.sunup": "Sunup",
  "org.unifiedpush.distributor.nextpush": "NextPush",
  "org.unifiedpush.distributor.fcm": "FCM",
};

const ENDPOINT = /^https:\/\/\S{1,504}$/;

export const isUnifiedPushAvailable = (): boolean => unifiedPush.module() !== null;

export const distributorName = (packageName: string): string => NAMES[packageName] ?? packageName;

const textsOf = (list: unknown): string[] => (Array.isArray(list) ? list.filter(isText) : []);

/** Package names; none after a failure. */
export async function listDistributors(): Promise<string[]> {
  try {
    return textsOf(await unifiedPush.module()?.getDistributors());
  } catch {
    return [];
  }
}

/** Null also after a failure. */
export async function currentDistributor(): Promise<string | null> {
  try {
    const chosen = await unifiedPush.module()?.getSavedDistributor();
    return isText(chosen) && chosen !== "" ? chosen : null;
  } catch {
    return null;
  }
}

export async function enableUnifiedPush(packageName: string): Promise<void> {
  const module = unifiedPush.module();
  if (!module) throw new Error("UnifiedPush is not available in this build");
  await module.saveDistributor(packageName);
}

/** By their instances, since the last login. */
let bindings = new Map<string, Binding>();
let isListening = false;

/** The distributor forgets every mailbox of this phone. Never fails. */
export async function disableUnifiedPush(): Promise<void> {
  bindings = new Map();
  const module = unifiedPush.module();
  if (!module) return;
  const instances = textsOf(await module.getInstances().catch(() => []));
  await Promise.allSettled(instances.map((instance) => module.unregister(instance)));
  await module.removeDistributor().catch(() => {});
}

export const instanceFor = (mailboxIdB64: string): string =>
  `mb-${mailboxIdB64.replaceAll("+", "-").replaceAll("/", "_").replace(/=+$/, "")}`;

/**
 * Tells the relay what it doesn't know yet. False: the distributor has given no endpoint. It may give
 * another one at any time.
 */
async function sendEndpoint(instance: string): Promise<boolean> {
  const binding = bindings.get(instance);
  const endpoint = await unifiedPush.module()?.getEndpoint(instance);
  if (!binding || !isText(endpoint) || !ENDPOINT.test(endpoint)) return false;
  if (bindings.get(instance) !== binding) return true; // a later binding has its own socket
  if (binding.told === endpoint) return true;
  binding.told = endpoint;
  const { socket, mailboxId } = binding;
  socket.emit("mailbox:push:endpoint", { mailboxId, endpoint });
  return true;
}

function listenForEndpoints(): void {
  if (isListening) return;
  isListening = true;
  unifiedPush.onEndpoint((instance) => {
    if (isText(instance) && bindings.has(instance)) sendEndpoint(instance).catch(() => {});
  });
}

/** From now on mail for these mailboxes, and for no others, wakes the phone. Never fails. */
export async function bindUnifiedPushEndpoint(
  socket: TorSioSocket,
  mailboxIdsB64: readonly string[],
): Promise<void> {
  const module = unifiedPush.module();
  if (!module || !(await currentDistributor())) return;
  const wanted = new Map(
    mailboxIdsB64.map((mailboxId) => [instanceFor(mailboxId), { socket, mailboxId }]),
  );
  const instances = [...wanted.keys()];
  bindings = wanted;
  listenForEndpoints();
  try {
    for (const instance of instances) {
      if (!(await sendEndpoint(instance)) && bindings === wanted) await module.register(instance);
    }
    const old = textsOf(await module.getInstances()).filter((name) => !instances.includes(name));
    for (const instance of old) if (bindings === wanted) await module.unregister(instance);
  } catch {} // the next login tries again
}
