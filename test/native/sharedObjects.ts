/** The classes that Expo's native side brings, from which those of its packages are made. */

export class EventEmitter {
  /**
   * Sets, so a listener that is added twice for an event is called once.
   */
  private readonly listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  addListener(event: string, listener: (...args: unknown[]) => void) {
    // An event's set is made when its first listener comes.
    this.listeners.set(event, (this.listeners.get(event) ?? new Set()).add(listener));
    return { remove: () => this.removeListener(event, listener) };
  }
  removeListener(event: string, listener: (...args: unknown[]) => void): void {
    this.listeners.get(event)?.delete(listener);
  }
  removeAllListeners(event: string): void {
    this.listeners.delete(event);
  }
  emit(event: string, ...args: unknown[]): void {
    // Goes through a copy: a listener may remove itself or add others while it runs, and those
    // added hear the next event.
    for (const listener of [...(this.listeners.get(event) ?? [])]) listener(...args);
  }
  listenerCount = (event: string): number => this.listeners.get(event)?.size ?? 0;
}
export class SharedObject extends EventEmitter {
  /**
   * Nothing native is held here, so there is nothing to free.
   */
  release(): void {}
}
export class SharedRef extends SharedObject {}
export class NativeModule extends EventEmitter {}
