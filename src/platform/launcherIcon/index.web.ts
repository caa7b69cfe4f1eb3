import { isText, parseRecord } from "@/utils/json";
import { guarded, isAbsent } from "../faults";
import type { LauncherIcon, PictureFile } from "./types";

/** "public/palette.js" reads it too, so that a page in disguise never starts under its own name. */
const ITEM = "launcherIcon";

function show({ title, picture }: { title: string; picture: string }): void {
  const [count = ""] = /^\(\d+\) /.exec(document.title) ?? []; // of unread messages
  document.title = count + title;
  const link = document.querySelector<HTMLLinkElement>("link[rel~=icon]");
  const shown = link ?? document.createElement("link");
  shown.rel = "icon";
  shown.href = picture;
  if (!link) document.head.append(shown);
}

/** As part of its own address: another version of the app may have the file elsewhere. */
async function inlined(file: PictureFile): Promise<string> {
  const address = typeof file === "object" ? file.uri : String(file);
  const blob = await (await fetch(address)).blob();
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}

const stored = () => parseRecord(localStorage.getItem(ITEM));

const { title, picture } = stored() ?? {};
if (isText(title) && isText(picture)) show({ title, picture });

export const launcherIcon: LauncherIcon = {
  isSupported: () => !isAbsent("launcherIcon"),
  current() {
    const name = stored()?.name;
    return isText(name) ? name : null;
  },
  set: (name, look) =>
    guarded("launcherIcon", "set", async () => {
      const kept = { title: look.title, picture: await inlined(look.picture) };
      if (name === null) localStorage.removeItem(ITEM);
      else localStorage.setItem(ITEM, JSON.stringify({ name, ...kept }));
      show(kept);
    }),
};
