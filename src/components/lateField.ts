/**
 * What the app has done to a text, and Android's field may not have taken yet: as long as letters come in,
 * it keeps its own.
 */
export interface Late {
  /** Has gone out, and still stands in front. */
  gone: string;
  /** Was put back in front, and isn't there yet. */
  back: string;
}

export const NOTHING_LATE: Late = { gone: "", back: "" };

export const putInFront = (back: string, text: string): string =>
  back && text.trim() ? `${back}\n${text}` : back || text;

/**
 * The app puts `next` in the place of `text`. From the very front the cursor won't move when something goes
 * there: nothing would tell.
 */
export function changeText(text: string, next: string, cursor: number, late: Late): Late {
  if (next === text) return late;
  if (text.endsWith(next)) {
    const front = cursor > 0 ? text.slice(0, text.length - next.length) : "";
    return { gone: late.gone + front, back: "" };
  }
  if (!text.trim()) return { ...late, back: next };
  const isPutInFront = next.endsWith(`\n${text}`);
  return isPutInFront ? { ...late, back: next.slice(0, -text.length - 1) } : late;
}

const LAST_WORD = /\S*\s*$/;
const FIRST_WORD = /^\S*\s*/;

/** Up to where what has gone out stands in the field, in which its last word may have been corrected. */
function endOfGone(reported: string, gone: string): number {
  if (reported.startsWith(gone)) return gone.length;
  if (gone.startsWith(reported)) return reported.length;
  const start = gone.replace(LAST_WORD, "");
  const isOther = reported[0]?.toLowerCase() !== gone[0]?.toLowerCase();
  if (isOther || !reported.startsWith(start)) return 0;
  return start.length + (FIRST_WORD.exec(reported.slice(start.length))?.[0].length ?? 0);
}

/** What is being written, by what the field reports. */
export function readField(reported: string, { gone, back }: Late): [written: string, late: Late] {
  const end = endOfGone(reported, gone);
  const own = reported.slice(end);
  const late = { gone: reported.slice(0, end), back: own.includes(back) ? "" : back };
  return [putInFront(late.back, own), late];
}

/** Where the cursor stands shows what the field has taken. `written` is what it holds then. */
export const readCursor = (cursor: number, written: string, { gone, back }: Late): Late => ({
  gone: cursor <= written.length ? "" : gone,
  back: cursor > Math.max(0, written.length - back.length) ? "" : back,
});
