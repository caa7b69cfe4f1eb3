/*
 * Keeps the post being written, saves it to the scheduled messages store and looks after the files
 * copied for it. `staged` lists the copies that belong to this draft alone: each is either handed
 * to the store with a saved post or discarded. Picking, saving and closing can overlap, so refs
 * hold the newest state for code that runs after an await or on unmount. Leaving, by closing or by
 * opening another post, keeps a begun draft in the queue where that is allowed.
 */
import { useEffect, useRef, useState } from "react";
import { themedAlert } from "@/components/themedAlert";
import { useLatestState } from "@/components/useLatestState";
import i18n from "@/i18n";
import { reasonOf } from "@/i18n/reasonOf";
import { discardFiles } from "@/platform/files/discardFiles";
import { stagePicture, tellPickFailure } from "@/screens/media/stagePicture";
import { typedText } from "@/socket/typedText";
import { useGroups } from "@/store/groups";
import { useIdentity } from "@/store/identity";
import { canScheduleGroupPost, useScheduledMessages } from "@/store/scheduledMessages";
import { rememberShownData } from "@/store/shownData";
import type { Group } from "@/types/group";
import type { ScheduledMessage } from "@/types/queue";
import { hasContent, isReady, newDraft, optionsOf, type PostDraft, shortName } from "./draft";
import { chipSendAt } from "./postTimes";
import { stageFile } from "./stageFile";

type AttachmentKind = "image" | "file";

/** The group may have changed while the post was written. Null: the user may post there. */
function refusalOf(groupId: string): Error | null {
  // Read fresh from the store, since the `group` passed to the hook can be older than the last
  // change.
  const group = useGroups.getState().groups.find(({ id }) => id === groupId);
  if (!group || group.removed) return new Error("group_removed");
  const ownId = useIdentity.getState().identity?.orvelId;
  return canScheduleGroupPost(group, ownId) ? null : new Error("group_admins_only");
}

/**
 * Both give null when nothing was chosen. What they do give is a staged copy that the caller has
 * to keep track of.
 */
const pick = {
  image: async () => {
    const picture = await stagePicture("scheduledposts");
    return picture && { path: picture.path, name: shortName(picture.name || "imagen.jpg") };
  },
  file: stageFile,
};

/**
 * Depends on the order of keys, which spreading changes over a draft preserves. An `editingId` of
 * undefined is left out by JSON and so equals a missing one.
 */
const isSame = (one: PostDraft, other: PostDraft): boolean =>
  JSON.stringify(one) === JSON.stringify(other);

/**
 * With an `editingId` the post replaces the stored one, without it a new one is made. `typedText`
 * is undone by `withoutGuard` when the post is opened again.
 */
const store = (
  groupId: string,
  draft: PostDraft,
  status: "pending" | "draft",
  { asGroup, sendAt }: Pick<PostWork, "asGroup" | "sendAt">,
): Promise<void> =>
  useScheduledMessages.getState().scheduleGroupPost({
    groupId,
    plaintext: typedText(draft.text.trim()),
    sendAt,
    status,
    id: draft.editingId,
    options: optionsOf(draft, asGroup),
  });

/** The user has left it. */
async function keepAsDraft(
  groupId: string,
  draft: PostDraft,
  choices: Pick<PostWork, "asGroup" | "sendAt">,
  staged: ReadonlySet<string>,
): Promise<void> {
  try {
    await store(groupId, draft, "draft", choices);
  } catch {
    // Nobody is there any more to try again, so the copies go too.
    discardFiles([...staged]);
  }
}

export interface PostWork {
  draft: PostDraft;
  /** Shown as written by the group. Stays for the next post. */
  asGroup: boolean;
  /** When it would go out, as things stand. */
  sendAt: number;
  isSaving: boolean;
  change: (change: Partial<PostDraft>) => void;
  setAsGroup: (asGroup: boolean) => void;
  attach: (kind: AttachmentKind) => Promise<void>;
  detach: (kind: AttachmentKind) => void;
  open: (draft: PostDraft, asGroup: boolean) => void;
  canSave: (status: "pending" | "draft") => boolean;
  /** True once it is stored. */
  save: (status: "pending" | "draft") => Promise<boolean>;
}

/** The post that is being written, and the copies that are only its own until it is saved. */
export function usePostDraft(
  group: Group,
  queue: readonly ScheduledMessage[],
  initialText?: string,
): PostWork {
  const [draft, setDraft, latest] = useLatestState(() => newDraft(initialText));
  /** As it was before the user changed anything: that is elsewhere, too. */
  const origin = useRef(draft);
  const [asGroup, setAsGroup] = useState(true);
  const [isSaving, setSaving, latestSaving] = useLatestState(false);
  // Paths of the copies made for this draft. Files of a post opened from the queue aren't in it,
  // so taking them off the draft doesn't delete what the stored post still needs.
  const staged = useRef(new Set<string>());
  const isOpen = useRef(true);
  const sendAt = chipSendAt(draft.chip, draft.customAt);

  // Renewed after every render by the effect below, so that the cleanup on unmount, which is set
  // up once, still sees the latest queue, author and time.
  const leave = useRef(() => {});
  useEffect(() => {
    leave.current = () => {
      const { current: left } = latest;
      const queued = queue.find(({ id }) => id === left.editingId);
      // Changes to a pending or failed post are dropped on leaving: storing them as a draft would
      // take that post out of its state unasked.
      const isDraft = !left.editingId || queued?.status === "draft";
      const isBegun = isDraft && hasContent(left) && !isSame(left, origin.current);
      const isKept = isBegun && !isSaving && refusalOf(group.id) === null;
      // Passes the set itself. `open` puts a new set in its place afterwards, so a store that
      // fails later still discards the right copies.
      if (isKept) void keepAsDraft(group.id, left, { asGroup, sendAt }, staged.current);
      else discardFiles([...staged.current]);
    };
  });
  const [isStillShown] = useState(rememberShownData);
  useEffect(() => {
    // Set again here because an effect can be run anew after its cleanup, as React's strict mode
    // does.
    isOpen.current = true;
    return () => {
      isOpen.current = false;
      if (isStillShown()) leave.current();
      else discardFiles([...staged.current]);
    };
  }, [isStillShown]);

  const discard = (path: string | undefined) => {
    // `delete` is true only for a path that was in the set, so a copy is discarded once, and files
    // of the stored post are left alone.
    if (path && staged.current.delete(path)) discardFiles([path]);
  };
  const change = (next: Partial<PostDraft>) => setDraft({ ...latest.current, ...next });
  const put = (kind: AttachmentKind, attachment: PostDraft[AttachmentKind]) => {
    // Has to come before `change`, after which the old path is no longer in the draft.
    discard(latest.current[kind]?.path);
    change({ [kind]: attachment });
  };
  const begin = (next: PostDraft) => {
    // The new draft is also the state to compare with, so opening a post and leaving it unchanged
    // stores nothing.
    origin.current = next;
    setDraft(next);
  };

  // A draft needs content; a pending post also needs a time if "custom" is chosen.
  const canSave: PostWork["canSave"] = (status) =>
    !latestSaving.current && (status === "draft" ? hasContent : isReady)(latest.current);

  const { editingId } = draft;
  // Tells the store which queued post is open here. On closing or switching the note is cleared
  // first and `processDue` called after it, so a post that came due meanwhile gets its turn.
  useEffect(() => {
    if (!editingId) return;
    const { noteBeingChanged, processDue } = useScheduledMessages.getState();
    noteBeingChanged(editingId);
    return () => {
      noteBeingChanged(null);
      void processDue();
    };
  }, [editingId]);

  // Sent or deleted while it was open here: its files went with it.
  const isGone = editingId !== undefined && !queue.some(({ id }) => id === editingId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each post
  useEffect(() => {
    // Goes on as a new post with the text, but keeps just the attachments that are copies of this
    // draft.
    if (!isGone) return;
    const kept = (one: PostDraft[AttachmentKind]) =>
      one && staged.current.has(one.path) ? one : null;
    const { image, file, ...rest } = latest.current;
    begin({ ...rest, editingId: undefined, image: kept(image), file: kept(file) });
  }, [isGone]);

  return {
    draft,
    asGroup,
    sendAt,
    isSaving,
    change,
    setAsGroup,
    attach: async (kind) => {
      // The set stands for the post: `open` replaces it, so a different set after the await means
      // that the picked file belongs to a post no longer open.
      const { current: ofThisPost } = staged;
      try {
        const attachment = await pick[kind]();
        if (!attachment) return;
        const isLeft = !isOpen.current || staged.current !== ofThisPost;
        if (isLeft) return discardFiles([attachment.path]);
        staged.current.add(attachment.path);
        put(kind, attachment);
      } catch (error) {
        tellPickFailure(error);
      }
    },
    // Also discards the copy, if it was one of this draft's own.
    detach: (kind) => put(kind, null),
    open: (next, nextAsGroup) => {
      // The post that is open already isn't loaded again, which would throw away what was changed
      // in it.
      if (isSaving || next.editingId === latest.current.editingId) return;
      // Comes first, because it reads the old draft and the old set that the next lines replace.
      leave.current();
      staged.current = new Set();
      begin(next);
      setAsGroup(nextAsGroup);
    },
    canSave,
    save: async (status) => {
      const { current: written } = latest;
      if (!canSave(status)) return false;
      const refusal = refusalOf(group.id);
      if (refusal) {
        themedAlert(i18n.t("common.error"), reasonOf(refusal));
        return false;
      }
      setSaving(true);
      const owned = [written.image?.path, written.file?.path].filter((path) => path !== undefined);
      // Taken off the list before storing. Otherwise closing during the await would discard files
      // that the stored post is about to use.
      const wereStaged = owned.filter((path) => staged.current.delete(path)); // also if it closes now
      try {
        await store(group.id, written, status, { asGroup, sendAt });
        begin(newDraft());
        return true;
      } catch (error) {
        // Not stored, so the copies belong to the draft again. If the page has closed, its cleanup
        // ran without them and they have to go here.
        if (isOpen.current) for (const path of wereStaged) staged.current.add(path);
        else discardFiles(wereStaged);
        themedAlert(i18n.t("common.error"), reasonOf(error));
        return false;
      } finally {
        setSaving(false);
      }
    },
  };
}
