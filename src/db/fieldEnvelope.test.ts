/*
 * Seals texts and opens them again, then does the same with damaged envelopes, another slot and a
 * missing key. The last test reads the raw columns to see that drafts and outbox payloads arrive
 * there sealed. The active slot and the store's faults outlast a test, so each one that changes
 * them sets them back.
 */
import { expect, test } from "vitest";
import { setFault } from "@/platform/faults";
import { fromB64 } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import { forgetDbKey, setActiveDbSlot, withDb } from "./core";
import { decryptBody, decryptSecretOrNull, encryptBody } from "./fieldEnvelope";
import { setChatDraft } from "./messages/chatState";
import { enqueueOutboxBatch, enqueueOutboxJob } from "./outbox";

const FAILED = "[DECRYPTION_ERROR]";

// The last text is the prefix itself: it has to be sealed like any other and not be taken for an
// envelope.
test.each(["", "Grüße 👋", "encv1:"])(
  "%j is sealed anew each time and opens again",
  async (text) => {
    const sealed = await encryptBody(text);
    // 24 bytes of nonce make 32 base64 characters, without padding.
    expect(sealed).toMatch(/^encv1:\{"ct":"[^"]+","n":"[^"]{32}"\}$/);
    expect(await encryptBody(text)).not.toBe(sealed);
    expect(await decryptBody(sealed)).toBe(text);
    expect(await decryptSecretOrNull(sealed)).toBe(text);
    // secretbox adds 16 bytes to the UTF-8 text: "Grüße 👋" has 12, so its `ct` has 28. Even the
    // empty text gives 16.
    expect(fromB64(JSON.parse(sealed.slice(6)).ct)).toHaveLength(16 + Buffer.byteLength(text));
  },
);

test("what can't be opened is marked, or null for secrets; what was never sealed stays", async () => {
  const sealed = await encryptBody("text");
  // Swaps the first character for one that surely differs, so the first sealed byte changes and
  // authentication fails.
  const changed = sealed.replace(/"ct":"(.)/, (_, first) => `"ct":"${first === "A" ? "B" : "A"}`);
  for (const broken of [changed, "encv1:no JSON", "encv1:null", 'encv1:{"ct":"AAAA"}']) {
    expect(await decryptBody(broken)).toBe(FAILED);
    expect(await decryptSecretOrNull(broken)).toBeNull();
  }
  for (const plain of ["", null, "plain", "encv2:x"]) {
    expect(await decryptBody(plain)).toBe(plain);
    expect(await decryptSecretOrNull(plain)).toBe(plain);
  }
  setActiveDbSlot("other");
  expect(await decryptBody(sealed)).toBe(FAILED);
  setActiveDbSlot("self");
  expect(await decryptBody(sealed)).toBe("text");
});

test("without the key nothing is sealed", async () => {
  await ss.get("orvel.dbEncKey.b64");
  // Otherwise the key might still be in memory, and the failing store wouldn't be asked.
  forgetDbKey("self");
  setFault("secureStore", "fail");
  await expect(encryptBody("text")).rejects.toThrow(
    "encryptBody: SecureStore unavailable — secureStore.getItem: fail",
  );
  setFault("secureStore", null);
});

test("drafts and texts that wait to be sent are sealed in the database", async () => {
  const text = "nobody else may read this";
  const job = { recipientOrvelId: "peer", recipientPubkeyB64: "key", kind: "direct" } as const;
  await setChatDraft("peer", text);
  await enqueueOutboxJob({ ...job, jobId: "1", msgId: "1", payload: text });
  const shared = { ...job, jobId: "2", msgId: "2", payload: "" };
  await enqueueOutboxBatch({ payloadId: "2", payload: text, jobs: [shared] });
  // Jobs of a batch have an empty payload of their own and point to the shared one, so the query
  // leaves them out. That makes three rows: the draft, the shared payload and the single job.
  const stored = await withDb((db) =>
    db.all<{ text: string }>(
      `SELECT draft AS text FROM chat_state UNION ALL SELECT payload FROM outbox_payloads
       UNION ALL SELECT payload FROM outbox WHERE payload_id IS NULL`,
    ),
  );
  expect(stored.map((row) => row.text.slice(0, 6))).toEqual(["encv1:", "encv1:", "encv1:"]);
  expect(JSON.stringify(stored)).not.toContain(text);
});
