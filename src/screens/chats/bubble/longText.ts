/** Lines of a message that are drawn in its chat. The rest can be read on a page of its own. */
const MAX_LINES = 100;
/** About what fits into a line of a bubble. */
const LINE_LENGTH = 40;
const LINE = /[^\n\r\v\f\u0085\u2028\u2029]*(?:\r\n|[\s\S]|$)/g;

/** Some languages put no blanks between their words. */
const LONGEST_WORD = 500;

/** After the last whole word: half a link leads elsewhere, and half a letter nowhere. */
function endOfWords(line: string): number {
  const end = line.lastIndexOf(" ") + 1;
  if (line.length - end < LONGEST_WORD) return end;
  return /[\ud800-\udbff]$/.test(line) ? line.length - 1 : line.length;
}

/** Where the text, read from `start`, has filled so many lines. */
export function endOfLines(text: string, start = 0, lines = MAX_LINES): number {
  let at = start;
  let left = lines;
  for (const [line] of text.slice(start, start + lines * LINE_LENGTH + 1).matchAll(LINE)) {
    const height = Math.max(1, Math.ceil(line.length / LINE_LENGTH));
    if (height > left) return at + endOfWords(line.slice(0, left * LINE_LENGTH));
    at += line.length;
    left -= height;
  }
  return at;
}

/** As much of it as its chat shows. */
export function shortText(text: string): string {
  const end = endOfLines(text);
  return end === text.length ? text : `${text.slice(0, end).trimEnd()}…`;
}

/** The text in parts that are quick to draw, as far as the first so many of them go. */
export function partsOf(text: string, lines: number, count: number): string[] {
  const parts: string[] = [];
  for (let at = 0; at < text.length && parts.length < count; ) {
    const end = endOfLines(text, at, lines);
    parts.push(text.slice(at, end));
    at = end;
  }
  return parts;
}
