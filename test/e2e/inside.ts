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
  const ids: unknown[] = [];
  let define: Define;
  // The bundle hands every module to this function of its own.
  Object.defineProperty(globalThis, "__d", {
    get: () => define,
    set(original: Define) {
      define = (factory, ...rest) => {
        ids.push(rest[0]);
        original(
          (...parts) => {
            loaded.push(parts[4] as { exports: unknown });
            factory(...parts);
          },
          ...rest,
        );
      };
    },
  });
  globalThis.inApp = <T>(name: string): T => {
    const { __r: load } = globalThis as unknown as { __r: (id: unknown) => void };
    for (let i = 0; i < loaded.length || ids.length > 0; ) {
      const exports = loaded[i]?.exports;
      if (exports && typeof exports === "object" && Object.hasOwn(exports, name)) {
        return (exports as Record<string, T>)[name] as T;
      }
      // What only screens use is loaded with the first of them. They were defined last.
      if (i < loaded.length) i++;
      else load(ids.pop());
    }
    throw new Error(`the app exports no ${name}`);
  };
}
