/**
 * A modified app: it shows all that reaches it of groups, also of those that it isn't in.
 *
 *   await mallory.app.overhear();                          // after each start
 *   await until(() => mallory.app.overheard(groupId));
 */

const payloads: string[] = [];

export function overhear(): void {
  const { parse } = JSON;
  JSON.parse = (text: string, ...how: never[]) => {
    if (`${text}`.includes('"type":"group_msg"')) payloads.push(text);
    return parse(text, ...how);
  };
}

/** "" for nothing. */
export const overheard = (groupId: string): string =>
  payloads.filter((text) => text.includes(groupId)).join("\n");
