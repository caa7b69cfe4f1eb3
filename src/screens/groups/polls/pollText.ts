/** A poll travels as the text of a message: "[poll:<question>|<option>|<option>]". */

export const MIN_OPTIONS = 2;
export const MAX_OPTIONS = 6;
export const MAX_QUESTION_LENGTH = 500;
export const MAX_OPTION_LENGTH = 200;
/** Several times what the app lets its users write. */
const MAX_LENGTH = 10_000;

export interface Poll {
  question: string;
  options: string[];
}

export const letterOf = (place: number): string => String.fromCharCode(65 + place);

/** Without what separates the parts. */
export const sanitizePollText = (text: string): string =>
  text
    .replace(/[|[\]\n]/g, " ")
    .replace(/\s+/g, " ")
    .trim();

/** What was typed, ready to be sent. Options without a text are left out. */
export const cleanPoll = ({ question, options }: Poll): Poll => ({
  question: sanitizePollText(question),
  options: options.map(sanitizePollText).filter(Boolean),
});

/** The complaint's translation keys; null when the poll can be sent. */
export function complaintAbout({
  question,
  options,
}: Poll): { title: string; text: string } | null {
  if (!question) return { title: "poll.missingQuestion", text: "poll.missingQuestionDesc" };
  if (options.length < MIN_OPTIONS)
    return { title: "poll.fewOptions", text: "poll.fewOptionsDesc" };
  return null;
}

/** What is longer than anybody can vote on is a text: drawn as options it would hold up the whole chat. */
export function parsePollBody(text: string): Poll | null {
  if (!text.startsWith("[poll:") || !text.endsWith("]") || text.length > MAX_LENGTH) return null;
  const [question = "", ...options] = text
    .slice("[poll:".length, -1)
    .split("|")
    .map((part) => part.replace(/\s+/g, " ").trim());
  const isPoll = options.length >= MIN_OPTIONS && options.length <= MAX_OPTIONS;
  return isPoll ? { question, options } : null;
}
