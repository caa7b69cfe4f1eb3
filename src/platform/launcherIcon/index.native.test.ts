import { beforeEach, expect, test, vi } from "vitest";

/** What outlives the process. */
const phone = { files: new Map<string, string>(), icon: null as string | null, isFull: false };
const MEMORY = "launcher-icon";
/** The icon that the window on screen was opened with; undefined without one. */
let windowIcon: string | null | undefined;

async function start(opened: "open" | "woken") {
  vi.resetModules();
  windowIcon = opened === "open" ? phone.icon : undefined;
  vi.doMock("react-native", () => ({
    AppState: { currentState: opened === "open" ? "active" : "background" },
  }));
  vi.doMock("expo-file-system", () => ({
    Paths: { document: "" },
    File: class {
      constructor(
        _: string,
        readonly name: string,
      ) {}
      get exists() {
        return phone.files.has(this.name);
      }
      textSync = () => phone.files.get(this.name);
      writeSync(text: string) {
        phone.files.set(this.name, ""); // as the system does, before it looks for room
        if (phone.isFull) throw new Error("ENOSPC");
        phone.files.set(this.name, text);
      }
      moveSync(to: { name: string }) {
        phone.files.set(to.name, phone.files.get(this.name) ?? "");
        phone.files.delete(this.name);
      }
    },
  }));
  vi.doMock("expo-alternate-app-icons", () => ({
    supportsAlternateIcons: true,
    getAppIconName: () => windowIcon ?? null,
    async setAlternateAppIcon(name: string | null) {
      if (name === "Broken") throw new Error("no such icon");
      phone.icon = name;
    },
  }));
  return (await import("./index.native")).launcherIcon;
}

const look = { title: "", picture: "" };

beforeEach(() => Object.assign(phone, { files: new Map(), icon: null, isFull: false }));

test("an app that a message wakes knows its disguise", async () => {
  await (await start("open")).set("Calculator", look);
  expect((await start("woken")).current()).toBe("Calculator");
  await (await start("open")).set(null, look);
  expect((await start("woken")).current()).toBeNull();
});

test("what the phone shows counts more than what was kept", async () => {
  phone.files.set(MEMORY, "Calculator"); // of a change that was cut off
  expect((await start("open")).current()).toBeNull();
  expect((await start("woken")).current()).toBeNull();
});

test("a change that fails, or comes before the last one is through, changes nothing", async () => {
  const icon = await start("open");
  await expect(icon.set("Broken", look)).rejects.toThrow();
  expect(icon.current()).toBeNull();
  await icon.set("Notes", look);
  await expect(icon.set("Weather", look)).rejects.toThrow("isn't through");
  expect([icon.current(), phone.icon]).toEqual(["Notes", "Notes"]);
});

test("on a full disk the disguise stays known", async () => {
  await (await start("open")).set("Calculator", look);
  phone.isFull = true;
  await expect((await start("open")).set("Notes", look)).rejects.toThrow("ENOSPC");
  expect((await start("woken")).current()).toBe("Calculator");
  phone.files.clear();
  expect((await start("open")).current()).toBe("Calculator");
});
