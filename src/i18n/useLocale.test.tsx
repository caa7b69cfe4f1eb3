/*
 * Runs the hook against the real translator and preferences, for the two cases in which an older
 * language could win over a newer choice: a read that ends late, and the end of the decoy.
 */
import { act, renderHook, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { usePreferences } from "@/store/preferences";
import { ss } from "@/utils/secureStore";
import i18n, { resolveActiveLocale, useLocale } from ".";

test("a slow read of the stored language doesn't undo a new choice", async () => {
  let answer = (_stored: string) => {};
  const slowRead = new Promise<string>((resolve) => {
    answer = resolve;
  });
  // Holds back only the first read, the one that the hook starts when it mounts; the read at the
  // end of the test goes to the storage again.
  vi.spyOn(ss, "get").mockReturnValueOnce(slowRead);
  const { result } = renderHook(() => useLocale());

  await act(() => result.current.setLocale("es"));
  // The late "it" arrives when "es" is already chosen, so it has to be dropped.
  await act(async () => answer("it"));

  await waitFor(() => expect(result.current.locale).toBe("es"));
  expect(i18n.t("common.cancel")).toBe("Cancelar");
  expect(await ss.get("app_language")).toBe("es");
});

test("a language chosen in the decoy is never stored, and ends with it", async () => {
  const { result } = renderHook(() => useLocale());
  await act(() => result.current.setLocale("it"));
  // From here the earlier choice is remembered, to be put back when the decoy ends.
  await act(() => usePreferences.getState().setDuress(true));
  await act(() => result.current.setLocale("en"));
  expect(await resolveActiveLocale()).toBe("en"); // for notifications too
  expect(await ss.get("app_language")).toBe("it");
  await act(() => usePreferences.getState().setDuress(false));
  await waitFor(() => expect(result.current.locale).toBe("it"));
  expect(await resolveActiveLocale()).toBe("it");
  expect(usePreferences.getState().language).toBe("it");
});
