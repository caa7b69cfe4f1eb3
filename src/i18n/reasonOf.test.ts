/*
 * Takes reasonOf through its outcomes with Spanish set: a worded error, an exact code, a code
 * within a longer message and two unknown ones.
 */
import { expect, test } from "vitest";
import { WordedError } from "@/utils/wordedError";
import { reasonOf } from "./reasonOf";
import { i18n } from "./translator";

test("a failure is told in the user's language, and never in a program's words", async () => {
  await i18n.changeLanguage("es");
  // "constructor" would find an inherited member if the codes were looked up in a plain object.
  const reasons = [
    new WordedError("La clave no es la de Ben."),
    new Error("gif_too_large"),
    new Error("Failed to upload media: blob_pow_failed: relay_unreachable"),
    new Error("[fetchPowChallenge] Error: HTTP 500"),
    "constructor",
  ].map(reasonOf);
  expect(reasons).toEqual([
    "La clave no es la de Ben.",
    "GIF demasiado grande (máx. 10 MB)",
    "Sin conexión. Inténtalo más tarde.",
    "Algo ha fallado. Inténtalo de nuevo.",
    "Algo ha fallado. Inténtalo de nuevo.",
  ]);
});
