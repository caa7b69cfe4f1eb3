import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from "vitest";
import { hydrateHomeRelay, setHomeRelay } from "@/net/homeRelay";
import { moveApp } from "@/platform/appState/index.node";
import { setFault } from "@/platform/faults";
import { files } from "@/platform/files";
import { translate } from "@/runtime/services";
import { noteComing } from "@/utils/bringing";
import { fromB64, toB64, utf8 } from "@/utils/encoding";
import { deleteMediaFilesFor, mediaDirectory } from "@/utils/mediaPaths";
import { WordedError } from "@/utils/wordedError";
import { type Network, startNetwork } from "../../relay/network";
import {
  deletePersistedMedia,
  downloadAndDecryptMedia,
  encryptAndUploadAll,
  encryptAndUploadMedia,
  formatBlobUri,
  parseBlobUri,
  persistEncryptedBlob,
  purgeCachedDecryptedMedia,
  refuseTooLarge,
  resolveKeptMedia,
  resolveMedia,
  resolveMediaDetailed,
  UploadUnansweredError,
} from "./media";
import { nacl } from "./primitives";

const transfers = vi.hoisted(() => ({
  waits: [] as number[],
  cutDownloads: 0,
  /** What a host that a peer has named sends. */
  foreign: null as Uint8Array | null,
}));
vi.mock("@/platform/time/pause", () => ({
  pause: async (ms = 0) => {
    if (ms > 0) transfers.waits.push(ms);
    await new Promise((resolve) => setTimeout(resolve));
  },
}));
vi.mock("@/net/torImages", async (original) => {
  const { torDownloadTo, ...others } = await original<typeof import("@/net/torImages")>();
  return {
    ...others,
    torDownloadTo: async (url: string, file: string) => {
      if (transfers.foreign && url.includes("//aaaa")) {
        await files.writeBytes(file, transfers.foreign);
        return 200;
      }
      if (transfers.cutDownloads === 0) return torDownloadTo(url, file);
      transfers.cutDownloads--;
      await files.writeBytes(file, new Uint8Array(9)); // the beginning
      return null;
    },
  };
});

const MIB = 1 << 20;
const PICTURE = utf8("a picture");
const picture = `${files.cacheDirectory}picture.jpg`;
let network: Network;

beforeAll(async () => {
  network = await startNetwork({ relay: { workBits: 4 } });
  process.env.GATEWAY = network.addresses[0];
  await files.writeBytes(picture, PICTURE);
});
afterEach(async () => {
  transfers.waits.length = 0;
  transfers.cutDownloads = 0;
  transfers.foreign = null;
  setFault("tor", null);
  moveApp("active");
  await setHomeRelay({ relay: null, since: 0, previous: null });
});
afterAll(() => network.stop());

const named = async (folder: string, part: string) =>
  (await files.list(folder)).filter((name) => name.includes(part));
const idOf = (uri: string) => parseBlobUri(uri)?.id ?? "";

/** As it is for those who get the message. */
async function upload(file = picture): Promise<string> {
  const uri = await encryptAndUploadMedia(file, "image/jpeg");
  await deletePersistedMedia(uri);
  return uri;
}

test("a picture goes encrypted, opens again after each purge, and goes with its message", async () => {
  const uri = await encryptAndUploadMedia(picture, "image/jpeg");
  const { id, keyB64, nonceB64 } = parseBlobUri(uri) ?? expect.fail();
  const sent = await files.readBytes(`${mediaDirectory()}${id}.enc`);
  expect(nacl.secretbox.open(sent, fromB64(nonceB64), fromB64(keyB64))).toEqual(PICTURE);

  await deletePersistedMedia(uri);
  const [opened, again] = await Promise.all([1, 2].map(() => downloadAndDecryptMedia(uri)));
  expect(again).toBe(opened);
  expect(await files.readBytes(opened ?? "")).toEqual(PICTURE);
  expect(network.official.log.filter(({ name }) => name === "GET /blob/download/:id")).toHaveLength(
    1,
  );

  // Inline media of messages lie beside the decrypted copies, and stay.
  const inline = `${files.cacheDirectory}viewonce_1.jpg`;
  await files.writeBytes(inline, PICTURE);
  await purgeCachedDecryptedMedia();
  expect(await named(files.cacheDirectory, "dec_")).toEqual([]);
  expect((await files.info(inline)).exists).toBe(true);

  setFault("tor", "absent");
  expect(await files.readBytes(await downloadAndDecryptMedia(uri, "png"))).toEqual(PICTURE);
});

test("a large file goes in steps that leave room for the interface", async () => {
  const large = `${files.cacheDirectory}film.mp4`;
  const bytes = new Uint8Array(20 * MIB + 5).map((_, i) => i * 7);
  await files.writeBytes(large, bytes);
  const uri = await upload(large);
  const path = await downloadAndDecryptMedia(uri, "mp4");
  expect(Buffer.compare(await files.readBytes(path), bytes)).toBe(0);

  const { id, keyB64, nonceB64 } = parseBlobUri(uri) ?? expect.fail();
  const kept = `${mediaDirectory()}${id}.enc`;
  const sealed = await files.readBytes(kept);
  expect(nacl.secretbox.open(sealed, fromB64(nonceB64), fromB64(keyB64))).toHaveLength(
    bytes.length,
  );
  sealed[sealed.length - 1] = (sealed.at(-1) ?? 0) ^ 1;
  await files.writeBytes(kept, sealed);
  await purgeCachedDecryptedMedia();
  network.official.spoil("GET /blob/download/:id", { status: 410 });
  expect(await resolveMediaDetailed(uri, "mp4")).toEqual({ path: null, state: "unavailable" });
  expect(await named(files.cacheDirectory, "dec_")).toEqual([]);
});

test("50 MiB and one byte are too large, nothing is no file, and types that nobody can open are refused", async () => {
  const tooLarge = `${files.cacheDirectory}too-large`;
  await files.writeBytes(tooLarge, new Uint8Array(50 * MIB + 1));
  await expect(encryptAndUploadMedia(tooLarge, "video/mp4")).rejects.toThrow("file_too_large");
  await files.remove(tooLarge);
  await expect(encryptAndUploadMedia(tooLarge, "video/mp4")).rejects.toThrow("file_not_found");
  await expect(encryptAndUploadMedia(picture, "text/html")).rejects.toThrow(
    "file_type_not_allowed",
  );
});

test("an upload is tried three times, and leaves nothing when it fails", async () => {
  const { official } = network;
  official.spoil("GET /blob/challenge", { status: 500 });
  official.spoil("POST /blob/upload", { status: 503 });
  expect(idOf(await encryptAndUploadMedia(picture))).not.toBe("");
  expect(transfers.waits).toEqual([500, 1500]);

  official.spoil("POST /blob/upload", { status: 503, times: 3 });
  const upload = () => encryptAndUploadMedia(picture).catch((error) => error);
  expect(await upload()).toBeInstanceOf(UploadUnansweredError);
  official.spoil("POST /blob/upload", { status: 413, times: 3 });
  expect(await upload()).not.toBeInstanceOf(UploadUnansweredError);
  official.spoil("POST /blob/upload", { status: 200, answer: { id: "../../documents/x" } });
  await expect(encryptAndUploadMedia(picture)).rejects.toThrow("Failed to upload media");
  expect(await named(files.cacheDirectory, "upload_tmp_")).toEqual([]);
});

test("a purge in the middle of an upload leaves it alone", async () => {
  const { official } = network;
  const before = official.log.length;
  official.spoil("GET /blob/challenge", { delayMs: 200 });
  const uploading = encryptAndUploadMedia(picture);
  await vi.waitFor(() => expect(official.log.length).toBeGreaterThan(before), { interval: 5 });
  await purgeCachedDecryptedMedia();
  expect(idOf(await uploading)).not.toBe("");
});

const downloads = () =>
  network.official.log.filter(({ name }) => name === "GET /blob/download/:id").length;

test("films open one after the other, and a purge meanwhile doesn't fetch them once more", async () => {
  const film = `${files.cacheDirectory}film.mp4`;
  await files.writeBytes(film, new Uint8Array(20 * MIB));
  const uri = await encryptAndUploadMedia(film, "video/mp4");
  const before = downloads();
  moveApp("background");
  const opening = [resolveMediaDetailed(uri, "mp4"), resolveMedia(uri, "mov")] as const;
  await vi.waitFor(async () => expect(await named(files.cacheDirectory, "dec_")).not.toEqual([]), {
    interval: 2,
  });
  await purgeCachedDecryptedMedia();
  expect(await opening[0]).toEqual({ path: null, state: "unavailable" });
  expect((await files.info((await opening[1]) ?? "")).size).toBe(20 * MIB); // to be sent
  expect(downloads()).toBe(before);
  moveApp("active");
  await purgeCachedDecryptedMedia();
  const write = vi.spyOn(files, "appendBytes");
  await Promise.all(["mp4", "mov"].map((extension) => resolveMedia(uri, extension)));
  const kinds = write.mock.calls.map(([to]) => /mp4|mov/.exec(to)?.[0]);
  expect(kinds).toEqual(kinds.toSorted().reverse());
  expect(new Set(kinds).size).toBe(2);
  await purgeCachedDecryptedMedia();
});

test("what comes after a purge stays encrypted until the user is back", async () => {
  const uri = await upload();
  const before = downloads();
  network.official.spoil("GET /blob/download/:id", { delayMs: 100 });
  const opening = resolveMediaDetailed(uri);
  await vi.waitFor(() => expect(downloads()).toBeGreaterThan(before), { interval: 5 });
  moveApp("background");
  await purgeCachedDecryptedMedia();
  expect((await opening).path).toBeNull();
  expect((await resolveMediaDetailed(uri)).path).toBeNull();
  expect(await named(files.cacheDirectory, "dec_")).toEqual([]);
  moveApp("active");
  expect(await files.readBytes(await downloadAndDecryptMedia(uri))).toEqual(PICTURE);
  expect(downloads()).toBe(before + 1);
});

test("several files go together or not at all", async () => {
  const items = [
    { uri: picture, type: "image/jpeg", width: 4 },
    { uri: picture, type: "application/pdf", fileName: "a.pdf" },
  ];
  expect(await encryptAndUploadAll(items)).toMatchObject([
    { type: "image", mimeType: "image/jpeg", width: 4, uri: expect.stringMatching(/^blob:/) },
    { type: "file", fileName: "a.pdf" },
  ]);
  const before = await files.list(mediaDirectory());
  const withWrongOne = [...items, { uri: picture, type: "text/html" }];
  await expect(encryptAndUploadAll(withWrongOne)).rejects.toThrow("file_type_not_allowed");
  await vi.waitFor(async () => expect(await files.list(mediaDirectory())).toEqual(before));
});

test("what was picked as a file may be of any type, and keeps its name unless it is shown", async () => {
  const picked = [
    ["application/zip", "a.zip"],
    ["audio/flac", "b.flac"],
    ["image/heic", "c.heic"],
    ["image/png", "d.png"],
  ].map(([type, fileName]) => ({ uri: picture, type, fileName }));
  const uploaded = await encryptAndUploadAll(picked);
  expect(uploaded.map(({ type, fileName }) => [type, fileName])).toEqual([
    ["file", "a.zip"],
    ["file", "b.flac"],
    ["file", "c.heic"],
    ["image", "d.png"],
  ]);
});

test("of several files the one that is too large is named", async () => {
  const tooLarge = `${files.cacheDirectory}too-large`;
  await files.writeBytes(tooLarge, new Uint8Array(50 * MIB + 1));
  translate.register((_key, options) => String(options?.name));
  const fitting = { uri: picture, fileName: "a.pdf" };
  await refuseTooLarge([fitting]);
  const refused = refuseTooLarge([fitting, { uri: tooLarge, fileName: "film.mkv" }]);
  await expect(refused).rejects.toThrow(new WordedError("film.mkv"));
  await files.remove(tooLarge);
});

test("a download that breaks off leaves nothing, and is tried again", async () => {
  const uri = await upload();
  transfers.cutDownloads = 3;
  expect(await persistEncryptedBlob(uri)).toBe("unavailable");
  expect(await named(mediaDirectory(), idOf(uri))).toEqual([]);
  transfers.cutDownloads = 2;
  expect(await persistEncryptedBlob(uri)).toBe("ok");
  expect(await named(mediaDirectory(), idOf(uri))).toEqual([`${idOf(uri)}.enc`]);
});

describe("a peer who names a host of its own", () => {
  const host = `${"a".repeat(56)}.onion`;

  test("can't put another picture in the place of one that it knows", async () => {
    const uri = await upload();
    const { id, keyB64, nonceB64 } = parseBlobUri(uri) ?? expect.fail();
    transfers.foreign = nacl.secretbox(utf8("forged"), fromB64(nonceB64), fromB64(keyB64));
    const forged = await downloadAndDecryptMedia(formatBlobUri(id, keyB64, nonceB64, "t", host));
    expect(await files.readBytes(forged)).toEqual(utf8("forged"));
    expect(await files.readBytes(await downloadAndDecryptMedia(uri))).toEqual(PICTURE);
    await deleteMediaFilesFor([formatBlobUri(id, keyB64, nonceB64, "t", host)]);
    expect((await files.info(forged)).exists).toBe(false);
    expect(await named(mediaDirectory(), id)).toEqual([`${id}.enc`]);
  });

  test("learns of nobody who only looks, whether its picture isn't here or doesn't open", async () => {
    const [key, nonce] = [nacl.randomBytes(32), nacl.randomBytes(24)];
    const uriOf = (id: string) => formatBlobUri(id, toB64(key), toB64(nonce), "t", host);
    const sealed = nacl.secretbox(PICTURE, nonce, key);
    transfers.foreign = utf8("rubbish");
    expect(await persistEncryptedBlob(uriOf("rubbish"))).toBe("ok");
    transfers.foreign = sealed;
    for (const uri of [uriOf("missing"), uriOf("rubbish")]) {
      expect((await resolveKeptMedia(uri, "jpg")).path).toBeNull();
      expect((await resolveMediaDetailed(uri, "jpg")).path).not.toBeNull();
    }
    const fetching = new Promise((resolve) => setTimeout(resolve, 20));
    noteComing(
      uriOf("coming"),
      fetching.then(() => persistEncryptedBlob(uriOf("coming"))),
    );
    expect((await resolveKeptMedia(uriOf("coming"), "jpg")).path).not.toBeNull();
  });

  test("can't fill the phone with more than a file may have", async () => {
    transfers.foreign = new Uint8Array(50 * MIB + 17);
    const uri = formatBlobUri("endless", "a", "a", "t", host);
    expect(await persistEncryptedBlob(uri)).toBe("unavailable");
    expect(transfers.waits).toEqual([]); // not once more
    expect(await named(mediaDirectory(), "endless")).toEqual([]);
  });
});

test("a relay that names two pictures alike can't put one in the place of the other", async () => {
  const uri = await upload();
  const other = `${files.cacheDirectory}other.jpg`;
  await files.writeBytes(other, utf8("forged"));
  const forged = await encryptAndUploadMedia(other);
  await files.move(`${mediaDirectory()}${idOf(forged)}.enc`, `${mediaDirectory()}${idOf(uri)}.enc`);

  const shown = await downloadAndDecryptMedia(forged.replace(idOf(forged), idOf(uri)));
  expect(await files.readBytes(shown)).toEqual(utf8("forged"));
  expect(await files.readBytes(await downloadAndDecryptMedia(uri))).toEqual(PICTURE);
});

test("what the relay has no longer is expired at once", async () => {
  const uri = await upload();
  network.official.spoil("GET /blob/download/:id", { status: 410 });
  await expect(downloadAndDecryptMedia(uri)).rejects.toThrow("attachment_expired");
  expect(transfers.waits).toEqual([]);
  network.official.spoil("GET /blob/download/:id", { status: 500, times: 3 });
  await expect(downloadAndDecryptMedia(uri)).rejects.toThrow("attachment_unavailable");
});

test("each reads what the other one's relay has", async () => {
  const { official, selfHosted } = network;
  const uri = await upload();
  await setHomeRelay({ relay: selfHosted, since: 0, previous: null });
  expect(await persistEncryptedBlob(uri)).toBe("ok");

  const own = await upload();
  expect(parseBlobUri(own)?.host).toBe(selfHosted.onion);
  const withoutHost = own.replace(`:${selfHosted.onion}`, "");
  expect(await persistEncryptedBlob(withoutHost)).toBe("ok");
  await deletePersistedMedia(withoutHost);
  // Not gone as long as one of the two might still have it.
  official.spoil("GET /blob/download/:id", { status: 500, times: 3 });
  selfHosted.spoil("GET /blob/download/:id", { status: 404 });
  expect(await persistEncryptedBlob(withoutHost)).toBe("unavailable");

  await setHomeRelay({ relay: null, since: 0, previous: null });
  await hydrateHomeRelay();
  expect(await persistEncryptedBlob(own)).toBe("ok");
});

test("a reference never leads out of the media folder", async () => {
  const key = "A".repeat(43);
  const host = network.selfHosted.onion;
  expect(parseBlobUri(formatBlobUri("id_-1", key, "n"))).toMatchObject({ token: "", host: null });
  expect(parseBlobUri(formatBlobUri("id", key, "n", "t", host))).toMatchObject({
    token: "t",
    host,
  });
  expect(formatBlobUri("id", key, "n", "", host)).toBe(`blob:id:${key}:n`);
  for (const uri of [
    `blob:../../secret:${key}:n`,
    `blob:${"a".repeat(65)}:${key}:n`,
    `blob:id:${key}`,
    `blob:id:${key}:n:t:host.example`,
    `blob:id:${key}:n:t:${host}:more`,
    `file:id:${key}:n`,
  ]) {
    expect(parseBlobUri(uri)).toBeNull();
    expect(await persistEncryptedBlob(uri)).toBe("unavailable");
  }
  const uri = await upload();
  expect((await resolveMediaDetailed(uri, "jpg/../x")).path).toBeNull();
  expect(await downloadAndDecryptMedia(picture)).toBe(picture);
});
