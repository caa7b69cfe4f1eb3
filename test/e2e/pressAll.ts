import type { Page } from "playwright";
import type { TabId } from "@/components/TabBar";
import type { Conversation } from "@/screens/chats/chat/conversation";
import type { push, useNavigation } from "@/shell/navigation";
import type { RouteName, ShellRoute } from "@/shell/routes";
import type { SCREENS } from "@/shell/screens";
import type { useContacts } from "@/store/contacts";
import type { useDistribution } from "@/store/distribution";
import type { useGroups } from "@/store/groups";
import "./inside";

export interface Walk {
  /** Screens that could be opened. */
  opened: string[];
  presses: number;
  /** Where one of the texts has shown, be it for a moment. */
  found: string[];
}

/** Several phones can press side by side: each takes every so many places, beginning with its own turn. */
interface Work {
  /** What may show nowhere. */
  texts: readonly string[];
  turn: number;
  phones: number;
}

/**
 * Opens every tab and every screen of the app, with the people and groups that are there, and presses
 * whatever is on it. What then opens is answered too. Screens that are built later come along.
 */
export const pressEverything = (page: Page, work: Work): Promise<Walk> =>
  page.evaluate(async ({ texts, turn, phones }) => {
    const found = new Set<string>();
    let place = "";
    const look = () => {
      const fields = [...document.querySelectorAll("input, textarea")];
      const typed = fields.map((field) => (field as HTMLInputElement).value);
      const { outerHTML, textContent } = document.body;
      const shown = [document.title, location.href, outerHTML, textContent, ...typed].join("\n");
      for (const text of texts) if (shown.includes(text)) found.add(`${place}: ${text}`);
    };
    const observer = new MutationObserver(look);
    const everything = { subtree: true, childList: true, characterData: true, attributes: true };
    observer.observe(document, everything);
    const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

    const BUTTONS =
      "button, [role=button], [role=switch], [role=tab], [role=radio], [role=checkbox]";
    const buttons = (inside: string) =>
      [...document.querySelectorAll<HTMLElement>(inside)].filter(
        (one) => one.offsetParent && !one.closest("[aria-hidden=true]"),
      );
    const nameOf = (button?: HTMLElement) => button?.ariaLabel || button?.textContent;
    let presses = 0;
    const navigation = inApp<typeof useNavigation>("useNavigation");
    /** Opens the place anew for each of its buttons. */
    const pressAllIn = async (name: string, open: () => void) => {
      for (let i = 0; ; i++) {
        place = name;
        navigation.setState({ tab: "home", stack: [] });
        await pause(20); // what was open is gone
        open();
        await pause(i === 0 ? 400 : 30);
        const button = buttons(BUTTONS)[i];
        if (!button) return;
        place = `${name}, ${nameOf(button)}`;
        button.click();
        presses++;
        await pause(60);
        for (let alert = 0; alert < 5; alert++) {
          const answers = buttons(`[role=alert] :is(${BUTTONS})`);
          if (answers.length === 0) break;
          answers.at(-1)?.click();
          await pause(300);
        }
      }
    };

    let places = 0;
    const isOwnPlace = () => places++ % phones === turn;
    for (const tab of ["home", "groups", "settings"] satisfies TabId[]) {
      if (isOwnPlace()) await pressAllIn(tab, () => navigation.setState({ tab }));
    }

    const [contact] = inApp<typeof useContacts>("useContacts").getState().contacts;
    if (!contact) throw new Error("nobody is there");
    const { orvelId: chatId } = contact;
    const { createGroup } = inApp<typeof useGroups>("useGroups").getState();
    const group = await createGroup("Chess", [chatId], "#3b82f6");
    await inApp<typeof useDistribution>("useDistribution").getState().create("Chess", [chatId]);
    const [list] = inApp<typeof useDistribution>("useDistribution").getState().lists;
    const conversation: Conversation = { kind: "contact", chatId, contact };
    const anything = {
      ...{ contact, contactId: chatId, chatId, conversation, group, list, assets: [] },
      ...{ mediaUri: "", messageId: "none", channelId: "none" },
      ...{ groupId: "group_none", groupName: "None", adminId: chatId },
    };
    const opened: string[] = [];
    for (const name of Object.keys(inApp<typeof SCREENS>("SCREENS")) as RouteName[]) {
      if (!isOwnPlace()) continue;
      const route = { ...anything, name } as unknown as ShellRoute;
      const open = () => void inApp<typeof push>("push")(route);
      navigation.setState({ stack: [] });
      open();
      if (navigation.getState().stack.length === 0) continue; // not in this mode
      opened.push(name);
      await pressAllIn(name, open);
    }
    observer.disconnect();
    return { opened, presses, found: [...found] };
  }, work);
