/*
 * Times a group from the sender's side: making it, storing one text, and emptying the outbox,
 * first at full speed and then with slow answers from the relay. The members are bare relay
 * clients and not whole phones. Each step waits for an empty outbox, so that no job of one is
 * counted in the next.
 */
import { createClient } from "../../relay/testClient";
import { startPhones } from "../../test/phones/phone";
import { startRelays } from "../../test/phones/relays";
import { until } from "../../test/phones/until";
import { type BenchResult, microsOnce } from "./measure";
import { onPhones } from "./onPhones";

const MEMBERS = 199;
const ROUND_TRIP_MS = 700;

/** One text to a group, from the tap until the relay has it for everybody. */
async function measure(): Promise<BenchResult[]> {
  const relays = await startRelays({ keepLog: false });
  // With Anna they make a group of 200. They register first, so that the relay knows them when she
  // writes.
  const clients = Array.from({ length: MEMBERS }, () => createClient(relays.official));
  await Promise.all(clients.map((client) => client.register()));
  const [anna] = await startPhones(relays, "Anna");
  const ids = clients.map(({ orvelId }) => orvelId);
  let groupId = "";
  const hasLeft = () => until(async () => (await anna.app.db.countOutboxJobs()) === 0, 120_000);
  const first = await microsOnce(async () => {
    groupId = await anna.app.makeGroup("Everybody", ids);
    await hasLeft();
  });
  // Ends when the text is stored; sending goes on and is timed by the next line. The result below
  // adds both: 30 ms and 500 ms show as 530 ms.
  const stored = await microsOnce(() => anna.app.writeToGroup(groupId, "Hello"));
  const sent = await microsOnce(hasLeft);
  // Set only now, so that the earlier timings stay undelayed; the high `times` keeps the delay on
  // for the whole last round.
  for (const event of ["envelope", "envelope:v2", "envelope:mb"]) {
    relays.official.spoil(event, { delayMs: ROUND_TRIP_MS, times: 1_000_000 });
  }
  const slow = await microsOnce(async () => {
    await anna.app.writeToGroup(groupId, "Over Tor");
    await hasLeft();
  });
  return [
    { name: `a new group of ${MEMBERS + 1}, with its sessions`, micros: first },
    { name: "a text to it, stored with all jobs", micros: stored },
    { name: "until the relay has it for everybody", micros: stored + sent },
    { name: `the same, with ${ROUND_TRIP_MS / 1000} s for each answer`, micros: slow },
  ];
}

export const benchGroups = (): Promise<BenchResult[]> => onPhones(measure);
