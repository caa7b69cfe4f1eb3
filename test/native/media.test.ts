import { beforeAll, expect, test } from "vitest";
import type { createIdentity } from "@/crypto/identity";
import { files } from "@/platform/files";
import type { useNavigation } from "@/shell/navigation";
import type { useContacts } from "@/store/contacts";
import type { useMessages } from "@/store/messages";
import { fromB64 } from "@/utils/encoding";
import { until } from "../phones/until";
import { pictureOf } from "../pictureOf";
import type { AndroidApp } from "./phone";
import { shows, startOnline, takeIdentity } from "./started";

/** What Android is told of pictures and films. */

let app: AndroidApp;
beforeAll(async () => {
  app = await startOnline();
  await takeIdentity(app);
});

/** Opens the chat that it lies in. */
async function receive(type: "image" | "video", name: string, bytes: Uint8Array): Promise<void> {
  const mediaUri = files.cacheDirectory + name;
  await files.writeBytes(mediaUri, bytes);
  const { orvelId, publicKeyB64 } = app.inApp<typeof createIdentity>("createIdentity")("self");
  const contacts = app.inApp<typeof useContacts>("useContacts").getState();
  await contacts.addFromQR(orvelId, publicKeyB64, name);
  const message = { id: name, chatId: orvelId, senderId: orvelId, createdAt: Date.now(), body: "" };
  const { append } = app.inApp<typeof useMessages>("useMessages").getState();
  await append({ ...message, direction: "in", type, mediaUri });
  const { setState, getState } = app.inApp<typeof useNavigation>("useNavigation");
  setState({ stack: [] });
  await shows(app, name);
  await until(() => {
    app.touch(name); // for a moment, what lay behind the last page takes no touch
    return getState().stack.length > 0;
  });
}

test("a film can't leave for a window of its own", async () => {
  await receive("video", "film.mp4", new Uint8Array(1));
  await until(() => app.views("VideoView").length > 0);
  expect(app.views("VideoView")).toMatchObject([{ fullscreenOptions: { enable: false } }]);
});

test("a tall screenshot opens with all its pixels", async () => {
  await receive("image", "tall.png", fromB64(pictureOf(1280, 2844).replace(/^.*,/, "")));
  const isDrawn = (resizeMethod: string) =>
    app.views("ImageView").some((view) => view.resizeMethod === resizeMethod);
  await until(() => isDrawn("auto"));
  expect(isDrawn("none")).toBe(false);
  app.press(app.words().find((words) => words.includes(": Image, ")) ?? "");
  await until(() => isDrawn("none"));
});
