/*
 * Checks the words on the verification screen against those computed from the keys, first the
 * contact's and then the user's own, and that marking as verified reaches the store and leaves the
 * screen.
 */
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { fingerprintWords } from "@/crypto/fingerprints";
import { useContacts } from "@/store/contacts";
import { fromB64 } from "@/utils/encoding";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { VerifyScreen } from "./VerifyScreen";

const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
/**
 * Finds the two-digit numbers up to 09 and takes the text beside each, in the order of the page.
 */
const wordsOn = () => screen.getAllByText(/^0\d$/).map((number) => number.nextSibling?.textContent);

test("it shows the contact's words, and the user's own from under the own code", async () => {
  const onBack = vi.fn();
  let contactId = "";
  const { identity } = await renderScreen(async () => {
    contactId = (await addPerson("Ben")).orvelId;
    await useContacts.getState().markVerified(contactId, false);
    return <VerifyScreen contactId={contactId} onBack={onBack} onScan={() => {}} />;
  });
  // A function, so that the last line reads the store after the button was pressed.
  const ben = () => useContacts.getState().get(contactId);
  expect(wordsOn()).toEqual(fingerprintWords(fromB64(ben()?.publicKeyB64 ?? "")));
  screen.getByText(/^These are Ben's words\./);
  press("My QR code");
  screen.getByText(/^These are your own words\./);
  expect(wordsOn()).toEqual(fingerprintWords(identity.publicKey));
  // This leads back from the own code only: onBack must have been called just once by the end.
  press("Back");
  press("Mark as verified");
  fireEvent.click(await screen.findByRole("button", { name: "OK" }));
  await waitFor(() => expect(onBack).toHaveBeenCalledOnce());
  expect(ben()?.verified).toBe(true);
});
