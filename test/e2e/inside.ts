import type { BrowserContext } from "playwright";

declare global {
  /** In a page whose context was made with `reachInside`: what a module of the app exports. */
  function inApp<T>(name: string): T;
}

type Define = (factory: (...parts: unknown[]) => void, ...rest: unknown[]) => void;

/**
 * Lets a test use the modules of the built app, for what would take a person hours, or what no screen
 * does yet. To be called before the app is opened.
 */
export const reachInside = (context: BrowserContext): Promise<unknown> =>
  context.addInitScript(offerModules);

/** Runs where the app will: it may use nothing of this file. */
export function offerModules(): void {
  const loaded: { exports: unknown }[] = [];
  let define: Define;
  // The bundle hands every module to this function of its own.
  Object.defineProperty(globalThis, "__d", {
    get: () => define,
    set(original: Define) {
      define = (factory, ...rest) =>
        original(
          (...parts) => {
            loaded.push(parts[4] as { exports: unknown });
            factory(...parts);
          },
          ...rest,
        );
    },
  });
  globalThis.inApp = <T>(name: string): T => {
    for (const { exports } of loaded) {
      if (exports && typeof exports === "object" && Object.hasOwn(exports, name)) {
        return (exports as Record<string, T>)[name] as T;
      }
    }
    throw new Error(`the app exports no ${name}`);
  };
}
