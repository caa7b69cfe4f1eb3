import { readdirSync, readFileSync } from "node:fs";
import { resolve } from "node:path";
import { expect, test } from "vitest";
import type { Hook } from "@/runtime/hook";
import "./boot";

type AnyHook = Hook<() => unknown>;

const isHook = (value: unknown): value is AnyHook =>
  typeof value === "function" && "hasOwner" in value;

/** All that the source declares, with their names. */
async function findHooks(): Promise<Map<AnyHook, string>> {
  const files = readdirSync("src", { recursive: true, encoding: "utf8" })
    .filter((name) => /(?<!\.test)\.tsx?$/.test(name))
    .map((name) => resolve("src", name))
    .filter((file) => /import .*\bhook\b.* from ".*\/hook"/.test(readFileSync(file, "utf8")));
  const modules = await Promise.all(files.map((file) => import(file)));
  return new Map(
    modules.flatMap((module) =>
      Object.entries(module).flatMap(([name, value]) => (isHook(value) ? [[value, name]] : [])),
    ),
  );
}

test("each hook has an owner", async () => {
  const hooks = await findHooks();
  expect(hooks.size).toBeGreaterThan(0);
  expect([...hooks].filter(([hook]) => !hook.hasOwner()).map(([, name]) => name)).toEqual([]);
});
