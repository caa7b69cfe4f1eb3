/*
 * Drives the distribution list screens and the broadcast compose screen through their labels and
 * visible texts, together with the app's stores. A small host component shows one screen at a
 * time, so opening a list hands it to the composer and going back unmounts the composer. The first
 * test leads from refused saves through a kept draft to a send that partly fails. The second makes
 * secure storage fail and then recover.
 */
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test } from "vitest";
import { countOutboxJobs } from "@/db/local";
import { setFault } from "@/platform/faults";
import { useContacts } from "@/store/contacts";
import { type DistributionList, forgetDistribution, useDistribution } from "@/store/distribution";
import { useMessages } from "@/store/messages";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { BroadcastComposeScreen } from "./BroadcastComposeScreen";
import { DistributionListsScreen } from "./DistributionListsScreen";

// The fault outlives the test that sets it. Clearing it here works even when an assertion throws
// halfway, so the next test doesn't start with failing storage.
afterEach(() => setFault("secureStore.getItem", null));

const nothing = () => {};
const press = (name: string | RegExp) => fireEvent.click(screen.getByRole("button", { name }));

/**
 * Waits for the alert, closes it and waits until its text is gone. Without the last wait the next
 * step could still meet the old alert and its OK button.
 */
async function dismiss(alert: string): Promise<void> {
  await screen.findByText(alert);
  press("OK");
  await waitFor(() => expect(screen.queryByText(alert)).toBeNull());
}

/** The two screens as the app shows them, one after the other. */
function Lists() {
  const [list, setList] = useState<DistributionList | null>(null);
  return list ? (
    <BroadcastComposeScreen list={list} onBack={() => setList(null)} />
  ) : (
    <DistributionListsScreen onBack={nothing} onOpenList={setList} />
  );
}

test("without network a list's text waits for those who are still contacts", async () => {
  await renderScreen(async () => {
    for (const name of ["Ben", "Cleo", "Dora"]) await addPerson(name);
    return <Lists />;
  });
  fireEvent.click(await screen.findByRole("button", { name: "Create first distribution list" }));
  const field = screen.getByLabelText("Distribution list name");
  // Blanks alone count as no name. The form stays open after each refusal, which is why the same
  // field can be filled again.
  fireEvent.change(field, { target: { value: "   " } });
  press("Save distribution list");
  await dismiss("Name required");
  // Saved with blanks around it, the name is later found as "Friends", so it is trimmed on the
  // way.
  fireEvent.change(field, { target: { value: " Friends " } });
  press("Save distribution list");
  await dismiss("No members");
  for (const name of ["Ben", "Cleo", "Dora"])
    fireEvent.click(screen.getByLabelText(`Select ${name}`));
  press("Save distribution list");

  fireEvent.click(await screen.findByRole("button", { name: "Friends, 3 members" }));
  const dora = useContacts.getState().contacts.find(({ name }) => name === "Dora");
  // Dora leaves the contacts but not the list: the buttons go on saying 3 members, and only the
  // result tells the difference.
  await useContacts.getState().removeContact(dora?.orvelId ?? "");
  expect(screen.getByRole("button", { name: "Send to 3 members" })).toHaveProperty(
    "disabled",
    true,
  );
  fireEvent.change(screen.getByLabelText("Broadcast message"), { target: { value: " Tonight? " } });
  press("Go back");
  // Going back unmounts the composer, so the text can only return from the draft in the store,
  // where it is kept trimmed.
  await waitFor(() => expect(Object.values(useMessages.getState().drafts)).toEqual(["Tonight?"]));
  fireEvent.click(await screen.findByRole("button", { name: "Friends, 3 members" }));
  expect(screen.getByLabelText("Broadcast message")).toHaveProperty("value", "Tonight?");
  press("Send to 3 members");
  await waitFor(() => expect(useMessages.getState().drafts).toEqual({}));
  await screen.findByText("Sent to 2/3 (1 failed)");
  screen.getByText(/no longer contacts/);
  // Three members less the removed one leave two jobs. With no network, "sent" means put into the
  // outbox.
  expect(await countOutboxJobs()).toBe(2);
  press("Done, go back");
  await screen.findByText("3 MEMBERS");
});

test("lists that can't be read aren't taken for none", async () => {
  await renderScreen(async () => {
    await useDistribution.getState().create("Friends", ["someone"]);
    // The list has to be created before storage starts to fail. Forgetting it afterwards makes the
    // screen read it again, and that read meets the fault.
    forgetDistribution();
    setFault("secureStore.getItem", "fail");
    return <Lists />;
  });
  const retry = await screen.findByRole("button", { name: "Retry" });
  // Checked only after Retry has appeared, when the read has failed. Earlier the text could be
  // missing just because loading wasn't over.
  expect(screen.queryByText("No distribution lists")).toBeNull();
  setFault("secureStore.getItem", null);
  fireEvent.click(retry);
  await screen.findByRole("button", { name: /^Friends/ });
});
