import type { Clipboard } from "./types";

let content = { text: "", isOwn: false };

/** For tests: what the user copies in another app, and what any app would paste now. */
export function copyElsewhere(text: string): void {
  content = { text, isOwn: false };
}
export const paste = (): string => content.text;

export const clipboard: Clipboard = {
  async write(text, options) {
    content = { text, isOwn: options?.sensitive ?? false };
  },
  async read() {
    return content.text;
  },
  async clear() {
    content = { text: "", isOwn: false };
  },
  async emptyOwn() {
    if (content.isOwn) content = { text: "", isOwn: false };
  },
};
