/*
 * Keeps the list of texts and posts that are to go out later, in memory and, outside duress mode,
 * in the database. A text is encrypted for its recipient when it is scheduled, while a post is
 * sealed with encryptBody and has its options in postMeta. Both end in keep, which stores a row
 * before the list shows it. Posts get there through keepPost, which also clears away files that a
 * replaced post no longer needs. Sending is left to sendDue.
 */
import { create } from "zustand";
import { randomUuid } from "@/crypto/uuid";
import { deleteScheduled, encryptBody, loadAllScheduled, saveScheduled } from "@/db/local";
import { ProfileChangedError, runForProfile } from "@/db/profileWork";
import type { ScheduledMessage } from "@/types/queue";
import { encryptForLater, type NewScheduledText, sendDue } from "./scheduledMessages/engineHooks";
import {
  type ChannelPostOptions,
  DEFAULT_POST_OPTIONS,
  deleteStagedFiles,
  type GroupPostOptions,
  sealChannelPostOptions,
  sealPostOptions,
  stagedFilesOf,
} from "./scheduledMessages/posts";
import { showIfItMayBeThere } from "./scheduledMessages/texts";
import { isDuress, readToShow, rememberShownData, storeThenShow } from "./shownData";

export {
  type ChannelPostOptions,
  canScheduleChannelPost,
  canScheduleGroupPost,
  DEFAULT_POST_OPTIONS,
  decryptChannelPostOptions,
  decryptPostOptions,
  type GroupPostOptions,
} from "./scheduledMessages/posts";

interface NewPost<Options> {
  sendAt: number;
  options?: Options;
  /** Of the post that this one replaces. */
  id?: string;
  status?: ScheduledMessage["status"];
}

interface ScheduledMessagesState {
  /** Of the active profile: also what was sent or has failed. */
  scheduled: ScheduledMessage[];
  beingChangedId: string | null;
  /** Fails with a reason that can be shown. */
  scheduleMessage(text: NewScheduledText): Promise<void>;
  scheduleGroupPost(
    post: NewPost<GroupPostOptions> & { groupId: string; plaintext: string },
  ): Promise<void>;
  scheduleChannelPost(
    post: NewPost<ChannelPostOptions> & { channelId: string; body: string },
  ): Promise<void>;
  cancelScheduled(id: string): Promise<void>;
  /** All that is to go to one contact. */
  cancelAllTo(orvelId: string): Promise<void>;
  /** Null: none. It doesn't leave while the user is at it. */
  noteBeingChanged(id: string | null): void;
  loadPending(): Promise<void>;
  processDue(): Promise<void>;
  /** A change that is stored already. */
  show(id: string, change: Partial<ScheduledMessage>): void;
}

/**
 * What goes out at a time that the user has chosen. In duress mode it is kept in memory alone, and
 * texts are in the clear there.
 */
export const useScheduledMessages = create<ScheduledMessagesState>()((set, get) => {
  const find = (id: string | undefined) => get().scheduled.find((row) => row.id === id);

  // A row with a known id takes the place of the old one, so the order of the list stays; a new id
  // goes to the end. When storing fails, the list is left as it was.
  const keep = (row: ScheduledMessage) =>
    storeThenShow(
      () => saveScheduled(row),
      () =>
        set(({ scheduled }) => ({
          scheduled: scheduled.some(({ id }) => id === row.id)
            ? scheduled.map((other) => (other.id === row.id ? row : other))
            : [...scheduled, row],
        })),
    );

  /** Files of the post that it replaces go, unless it has them too. */
  async function keepPost(seal: () => Promise<ScheduledMessage>): Promise<void> {
    // Taken before the first wait: sealing and reading the old options take time, and the profile
    // may change meanwhile. The row would then end up in another profile's list.
    const isStillShown = rememberShownData();
    const row = await seal();
    // Looked up before keep, which puts the new row in its place. Undefined for a new post, which
    // then has no files to clear.
    const replaced = find(row.id);
    const before = replaced ? await stagedFilesOf(replaced) : [];
    if (!isStillShown()) throw new ProfileChangedError();
    await keep(row);
    const now = await stagedFilesOf(row);
    // Comes last, so that a post whose replacement couldn't be stored still has its files. With
    // a.jpg and b.jpg before and b.jpg now, only a.jpg is deleted.
    await deleteStagedFiles(before.filter((path) => !now.includes(path)));
  }

  // An id that is passed in makes keep replace that post. Creation time and retry count start
  // afresh even then. For posts the recipient is the group or channel id.
  const newRow = (recipientOrvelId: string, { sendAt, id, status }: NewPost<unknown>) => ({
    id: id ?? randomUuid(),
    recipientOrvelId,
    sendAt,
    createdAt: Date.now(),
    status: status ?? ("pending" as const),
    retryCount: 0,
  });

  return {
    scheduled: [],
    beingChangedId: null,

    scheduleMessage: async (text) => {
      const { identity, recipientOrvelId, plaintext } = text;
      const row = newRow(recipientOrvelId, { sendAt: text.sendAt });
      // The decoy's row has its readable text in postMeta and never reaches encryptForLater.
      if (isDuress()) return keep({ ...row, encryptedPayload: "", postMeta: plaintext });
      await runForProfile(identity.secretKey.slot, async (checkProfile) => {
        // The envelope is made for the id of this row, so the row must exist before it. The
        // profile is checked again after each wait, before anything is stored.
        const encryptedPayload = await encryptForLater(text, row.id);
        checkProfile();
        const postMeta = await encryptBody(plaintext);
        checkProfile();
        await keep({ ...row, encryptedPayload, postMeta });
      });
    },

    scheduleGroupPost: ({ groupId, plaintext, options = DEFAULT_POST_OPTIONS, ...post }) =>
      keepPost(async () => ({
        ...newRow(groupId, post),
        groupId,
        encryptedPayload: await encryptBody(plaintext),
        postMeta: await sealPostOptions(options),
      })),

    // Without media the row has no postMeta at all. When such a post replaces one with media,
    // stagedFilesOf finds nothing in the new row, and the old copy is deleted.
    scheduleChannelPost: ({ channelId, body, options, ...post }) =>
      keepPost(async () => ({
        ...newRow(channelId, post),
        channelId,
        encryptedPayload: await encryptBody(body),
        ...(options?.media && { postMeta: await sealChannelPostOptions(options.media) }),
      })),

    cancelScheduled: async (id) => {
      // Fetched first: once the row has left the list, its files could no longer be found.
      const row = find(id);
      await storeThenShow(
        async () => {
          // Needs the stored row, so it runs before the deletion. If it fails, the row stays both
          // in the database and in the list.
          await showIfItMayBeThere(id);
          await deleteScheduled(id);
        },
        () => set(({ scheduled }) => ({ scheduled: scheduled.filter((other) => other.id !== id) })),
      );
      if (row) await deleteStagedFiles(await stagedFilesOf(row));
    },

    cancelAllTo: async (orvelId) => {
      // Takes in rows of any status. They are cancelled one after another, and a failure leaves
      // the remaining ones in place.
      const all = get().scheduled.filter(({ recipientOrvelId }) => recipientOrvelId === orvelId);
      for (const { id } of all) await get().cancelScheduled(id);
    },

    noteBeingChanged: (beingChangedId) => set({ beingChangedId }),

    loadPending: async () => {
      // The decoy's list is in memory alone, and the rows of the real database must not replace
      // it.
      if (isDuress()) return;
      const stored = await readToShow(loadAllScheduled);
      // Undefined means that other data are shown by now, and the list is left alone. An empty
      // result does replace it.
      if (stored) set({ scheduled: stored });
    },

    processDue: () => sendDue(),

    show: (id, change) =>
      set(({ scheduled }) => ({
        scheduled: scheduled.map((row) => (row.id === id ? { ...row, ...change } : row)),
      })),
  };
});

/** For another profile, or none. */
export const resetScheduledMessages = (): void => useScheduledMessages.setState({ scheduled: [] });
