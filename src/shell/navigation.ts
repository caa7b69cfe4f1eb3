import { create } from "zustand";
import type { TabId } from "@/components/TabBar";
import type { ShellRoute } from "./routes";

/** Where the user is: a tab, and the screens stacked above it. The last one is on top. */
interface Navigation {
  tab: TabId;
  stack: readonly ShellRoute[];
}

const START: Navigation = { tab: "home", stack: [] };

export const useNavigation = create<Navigation>()(() => START);

const change = (next: (stack: readonly ShellRoute[]) => readonly ShellRoute[]): void =>
  useNavigation.setState(({ stack }) => ({ stack: next(stack) }));

export const selectTab = (tab: TabId): void => useNavigation.setState({ tab });
export const push = (route: ShellRoute): void => change((stack) => [...stack, route]);
export const pop = (): void => change((stack) => stack.slice(0, -1));
/** In place of the top screen. */
export const replace = (route: ShellRoute): void =>
  change((stack) => [...stack.slice(0, -1), route]);
/** In place of all screens. */
export const reset = (route: ShellRoute): void => change(() => [route]);
export const goHome = (): void => useNavigation.setState(START);
export const emptyStack = (): void => change(() => []);
