import { beforeEach, expect, test, vi } from "vitest";

/** What outlives the process. */
const phone = { file: null as string | null, icon: null as string | null };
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
      get exists() {
        return phone.file !== null;
      }
      textSync = () => phone.file;
      write(text: string) {
        phone.file = text;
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

beforeEach(() => Object.assign(phone, { file: null, icon: null }));

test("an app that a message wakes knows its disguise", async () => {
  await (await start("open")).set("Calculator", look);
  expect((await start("woken")).current()).toBe("Calculator");
  await (await start("open")).set(null, look);
  expect((await start("woken")).current()).toBeNull();
});

test("what the phone shows counts more than what was kept", async () => {
  phone.file = "Calculator"; // of a change that was cut off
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
