import { create } from "zustand";
import type { TabId } from "@/components/TabBar";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { type RouteName, type ShellRoute, targetOf } from "./routes";

/** Where the user is: a tab, and the screens stacked above it. The last one is on top. */
interface Navigation {
  tab: TabId;
  stack: readonly ShellRoute[];
  /** The chats tab shows the archived ones. */
  isArchiveOpen: boolean;
}

const START: Navigation = { tab: "home", stack: [], isArchiveOpen: false };

export const useNavigation = create<Navigation>()(() => START);

/** They tell of other profiles, or of the decoy itself. */
const NOT_IN_DURESS: ReadonlySet<RouteName> = new Set([
  "profileSwitcher",
  "createProfile",
  "panic",
]);

function change(next: (stack: readonly ShellRoute[]) => readonly ShellRoute[]): void {
  const { duressActive } = usePreferences.getState();
  const isAllowed = ({ name }: ShellRoute) => !duressActive || !NOT_IN_DURESS.has(name);
  useNavigation.setState(({ stack }) => ({ stack: next(stack).filter(isAllowed) }));
}

export const selectTab = (tab: TabId): void =>
  useNavigation.setState({ tab, isArchiveOpen: false });
export const showArchive = (isArchiveOpen: boolean): void =>
  useNavigation.setState({ isArchiveOpen });
const isSame = (one: ShellRoute, other: ShellRoute | undefined): boolean =>
  one.name === other?.name && targetOf(one) === targetOf(other);
/** A second tap, before the screen has come, opens it only once. */
export const push = (route: ShellRoute): void =>
  change((stack) => (isSame(route, stack.at(-1)) ? stack : [...stack, route]));
export const pop = (): void => change((stack) => stack.slice(0, -1));
/** For a screen whose work ends after a wait: by then it may be gone, or another one be open above it. */
export const close = (screen: object): void =>
  change((stack) => stack.filter((route) => route !== screen));
/** In place of the top screen. */
export const replace = (route: ShellRoute): void =>
  change((stack) => [...stack.slice(0, -1), route]);
/** In place of all screens. */
export const reset = (route: ShellRoute): void => change(() => [route]);
/** Closes what has been opened above it. */
export const returnTo = (route: ShellRoute): void =>
  change((stack) => stack.slice(0, stack.indexOf(route) + 1));
/** Every screen of one contact, group or channel, wherever it stands. */
export const closeAllOf = (target: string): void =>
  change((stack) => stack.filter((route) => targetOf(route) !== target));
export const goHome = (): void => useNavigation.setState(START);
export const emptyStack = (): void => change(() => []);

// What was open shows data of before.
usePreferences.subscribe(({ duressActive }, before) => {
  if (duressActive !== before.duressActive) goHome();
});
useIdentity.subscribe(({ identity, status }, before) => {
  if (identity?.orvelId !== before.identity?.orvelId) {
    showArchive(false);
    // What was opened for somebody, or a group, belongs to the profile of before.
    if (before.identity) change((stack) => stack.filter((route) => targetOf(route) === ""));
  }
  const { stack } = useNavigation.getState();
  if (!identity && status === "idle" && stack.length > 0) emptyStack();
});
