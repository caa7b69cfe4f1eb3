import { useEffect, useRef, useState } from "react";
import { themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { reasonOf } from "@/i18n/reasonOf";
import { discardFiles } from "@/platform/files/discardFiles";
import { stagePicture, tellPickFailure } from "@/screens/media/stagePicture";
import { typedText } from "@/socket/typedText";
import { useGroups } from "@/store/groups";
import { useIdentity } from "@/store/identity";
import { canScheduleGroupPost, useScheduledMessages } from "@/store/scheduledMessages";
import type { Group } from "@/types/group";
import type { ScheduledMessage } from "@/types/queue";
import { hasContent, newDraft, optionsOf, type PostDraft, shortName } from "./draft";
import { chipSendAt } from "./postTimes";
import { stageFile } from "./stageFile";

type AttachmentKind = "image" | "file";

/** The group may have changed while the post was written. Null: the user may post there. */
function refusalOf(groupId: string): Error | null {
  const group = useGroups.getState().groups.find(({ id }) => id === groupId);
  if (!group || group.removed) return new Error("group_removed");
  const ownId = useIdentity.getState().identity?.orvelId;
  return canScheduleGroupPost(group, ownId) ? null : new Error("group_admins_only");
}

const pick = {
  image: async () => {
    const picture = await stagePicture("scheduledposts");
    return picture && { path: picture.path, name: shortName(picture.name || "imagen.jpg") };
  },
  file: stageFile,
};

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
  /** True once it is stored. */
  save: (status: "pending" | "draft") => Promise<boolean>;
}

/** The post that is being written, and the copies that are only its own until it is saved. */
export function usePostDraft(
  group: Group,
  queue: readonly ScheduledMessage[],
  initialText?: string,
): PostWork {
  const [draft, setDraft] = useState(() => newDraft(initialText));
  const [asGroup, setAsGroup] = useState(true);
  const [isSaving, setSaving] = useState(false);
  const staged = useRef(new Set<string>());
  const isOpen = useRef(true);
  const sendAt = chipSendAt(draft.chip, draft.customAt);

  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
      discardFiles([...staged.current]);
    };
  }, []);

  const discard = (path: string | undefined) => {
    if (path && staged.current.delete(path)) discardFiles([path]);
  };
  const change = (next: Partial<PostDraft>) => setDraft((before) => ({ ...before, ...next }));
  const put = (kind: AttachmentKind, attachment: PostDraft[AttachmentKind]) =>
    setDraft((before) => {
      discard(before[kind]?.path);
      return { ...before, [kind]: attachment };
    });

  const { editingId } = draft;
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
  useEffect(() => {
    if (!isGone) return;
    const kept = (one: PostDraft[AttachmentKind]) =>
      one && staged.current.has(one.path) ? one : null;
    setDraft(({ image, file, ...rest }) => ({
      ...rest,
      editingId: undefined,
      image: kept(image),
      file: kept(file),
    }));
  }, [isGone]);

  return {
    draft,
    asGroup,
    sendAt,
    isSaving,
    change,
    setAsGroup,
    attach: async (kind) => {
      try {
        const attachment = await pick[kind]();
        if (!attachment) return;
        if (!isOpen.current) return discardFiles([attachment.path]);
        staged.current.add(attachment.path);
        put(kind, attachment);
      } catch (error) {
        tellPickFailure(error);
      }
    },
    detach: (kind) => put(kind, null),
    open: (next, nextAsGroup) => {
      discard(draft.image?.path);
      discard(draft.file?.path);
      setDraft(next);
      setAsGroup(nextAsGroup);
    },
    save: async (status) => {
      if (isSaving || !hasContent(draft)) return false;
      const refusal = refusalOf(group.id);
      if (refusal) {
        themedAlert(i18n.t("common.error"), reasonOf(refusal));
        return false;
      }
      setSaving(true);
      const owned = [draft.image?.path, draft.file?.path].filter((path) => path !== undefined);
      const wereStaged = owned.filter((path) => staged.current.delete(path)); // also if it closes now
      try {
        await useScheduledMessages.getState().scheduleGroupPost({
          groupId: group.id,
          plaintext: typedText(draft.text.trim()),
          sendAt,
          status,
          id: draft.editingId,
          options: optionsOf(draft, asGroup),
        });
        setDraft(newDraft());
        return true;
      } catch (error) {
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
