/*
 * Importing boot registers the owners; then every source file that imports hook is loaded, and its
 * exported hooks are asked for theirs.
 */
import { resolve } from "node:path";
import { expect, test } from "vitest";
import type { Hook } from "@/runtime/hook";
import { sourceFiles } from "../../test/sourceFiles";
import "./boot";

type AnyHook = Hook<() => unknown>;

const isHook = (value: unknown): value is AnyHook =>
  typeof value === "function" && "hasOwner" in value;

/** All that the source declares, with their names. */
async function findHooks(): Promise<Map<AnyHook, string>> {
  const files = sourceFiles().filter(({ code }) =>
    /import .*\bhook\b.* from ".*\/hook"/.test(code),
  );
  const modules = await Promise.all(files.map(({ path }) => import(resolve(path))));
  // Keyed by the hook itself, so one that is exported again elsewhere counts once.
  return new Map(
    modules.flatMap((module) =>
      Object.entries(module).flatMap(([name, value]) => (isHook(value) ? [[value, name]] : [])),
    ),
  );
}

test("each hook has an owner", async () => {
  const hooks = await findHooks();
  expect(hooks.size).toBeGreaterThan(0);
  // Comparing names instead of a count makes a failure list the hooks without an owner.
  expect([...hooks].filter(([hook]) => !hook.hasOwner()).map(([, name]) => name)).toEqual([]);
});
