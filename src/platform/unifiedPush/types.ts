/**
 * The phone's `OrvelUnifiedPush`: other apps on the phone, the distributors, keep one connection for
 * the pushes of many apps. It remembers the chosen one, and every instance, across app starts.
 *
 * A push of any instance starts the headless task "OrvelMailboxWake", also while the app is closed.
 * What the module answers is checked by the caller.
 */
export interface OrvelUnifiedPushModule {
  /** Package names of those that are installed. */
  getDistributors(): Promise<unknown>;
  getSavedDistributor(): Promise<unknown>;
  saveDistributor(packageName: string): Promise<unknown>;
  removeDistributor(): Promise<unknown>;
  /** Nothing while the distributor hasn't given one. */
  getEndpoint(instance: string): Promise<unknown>;
  /** The endpoint comes later, and is told of by the event "OrvelUnifiedPushEndpoint". */
  register(instance: string): Promise<unknown>;
  getInstances(): Promise<unknown>;
  unregister(instance: string): Promise<unknown>;
}

export interface UnifiedPush {
  /** Null where the module is missing. */
  module(): OrvelUnifiedPushModule | null;
  /** Tells of each instance that has its endpoint now. */
  onEndpoint(listener: (instance: unknown) => void): void;
}
