/*
 * Keeps the list of groups that is shown and carries out what the user changes in them. A change
 * waits for the group's turn, reads the group as it is stored, works out new fields, signs them
 * and goes through `store`, which writes the row along with the jobs that tell the others, then
 * shows it. Leaving and dissolving pass through `forget` to `closeGroup`, which clears the phone
 * of the group. `hydrate` loads the list, then finishes interrupted leaves and mends groups that
 * others refuse. Under duress the list in memory is what gets read, and no jobs are made.
 */
import { create } from "zustand";
import type { Identity } from "@/crypto/identity";
import { nacl } from "@/crypto/primitives";
import {
  deleteContactMessages,
  deleteGroup,
  deletePollsOf,
  getGroup,
  loadGroups,
  noteLeftGroup,
  ProfileChangedError,
  removeGroupPicture,
  saveGroup,
} from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import type { Group, GroupPermissions } from "@/types/group";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { without } from "@/utils/without";
import {
  type Announcement,
  announcementOf,
  forgetPictureSent,
  groupIsGone,
  rekeyAfterRemoval,
  sendAnnouncements,
} from "./groups/announcements";
import { isPersonId } from "./groups/ids";
import { isNameTooLong, storableName } from "./groups/name";
import { keepGroupPicture } from "./groups/pictures";
import { repaired } from "./groups/repair";
import { effectivePermissions, type GroupRole, resolveRole } from "./groups/roles";
import {
  countChange,
  hasRoomFor,
  leavingCountOf,
  MAX_GROUP_MEMBERS,
  noteChanges,
} from "./groups/roster";
import { signChange, signGovernance, signMetadata } from "./groups/signing";
import { useIdentity } from "./identity";
import { useMessages } from "./messages";
import { emptyPolls } from "./polls";
import { usePreferences } from "./preferences";
import { useScheduledMessages } from "./scheduledMessages";
import { ifStillShown, isDuress, readToShow, rememberShownData, storeThenShow } from "./shownData";

export { computeRosterHash } from "@/crypto/groupSignatures";
export { MAX_GROUP_MEMBERS } from "./groups/roster";
export { LARGE_GROUP_THRESHOLD } from "./groups/signing";

/**
 * These promises wait for storage, not for delivery to the others. A group that is unknown, or
 * removed already, makes the changing methods resolve without an error, so `renameGroup` or
 * `addMember` doesn't tell its caller whether anything has changed.
 */
interface GroupsState {
  /** As loaded the latest made first. */
  groups: Group[];
  hydrate(): Promise<void>;
  /**
   * Fails with "group_member_limit", "group_name_too_long" or "not_a_person".
   */
  createGroup(
    name: string,
    members: readonly string[],
    avatarColor: string,
    imageUri?: string | null,
  ): Promise<Group>;
  /** Fails with "group_name_too_long". */
  renameGroup(groupId: string, name: string): Promise<void>;
  /**
   * Null takes the picture away.
   */
  updateGroupAvatar(groupId: string, imageUri: string | null): Promise<void>;
  /** Fails with "group_member_limit" or "not_a_person". */
  addMember(groupId: string, orvelId: string): Promise<void>;
  /**
   * Resolves without a change for somebody who isn't a member. New keys are handed out afterwards,
   * and a failure there doesn't reach the caller.
   */
  removeMember(groupId: string, orvelId: string): Promise<void>;
  /**
   * Rights that are left out keep their value.
   */
  setGroupPermission(groupId: string, permissions: Partial<GroupPermissions>): Promise<void>;
  setMemberRole(groupId: string, orvelId: string, role: GroupRole): Promise<void>;
  acceptGroupInvite(groupId: string): Promise<void>;
  leaveGroup(groupId: string): Promise<void>;
  /** By its owner; others change nothing. */
  dissolveGroup(groupId: string): Promise<void>;
}

const ID_LENGTH = 9;
const ID_ALPHABET = "0123456789abcdefghijklmnopqrstuvwxyz";

/** Each character is as likely as any other. */
function randomGroupId(): string {
  // 256 isn't a multiple of 36, so a plain remainder would favour the first four characters. The
  // limit is 256 - 4 = 252: bytes from 252 to 255 are dropped, and each character is left with
  // exactly 7 byte values. Byte 40, for one, gives 40 % 36 = 4, the character "4".
  const limit = 256 - (256 % ID_ALPHABET.length);
  let id = "";
  // Dropped bytes leave the ID short, so another nine are drawn until it is full; what is left
  // over of a draw goes unused.
  while (id.length < ID_LENGTH) {
    for (const byte of nacl.randomBytes(ID_LENGTH)) {
      if (byte < limit && id.length < ID_LENGTH) id += ID_ALPHABET[byte % ID_ALPHABET.length];
    }
  }
  return `group_${id}`;
}

/**
 * Asked anew at each use, since the profile can change while work waits for its turn.
 */
const currentIdentity = (): Identity | null => useIdentity.getState().identity;

/**
 * Exactly `MAX_GROUP_MEMBERS` still pass. Whoever adds somebody hands in the list as it would be
 * afterwards.
 */
function needRoom(members: readonly string[]): void {
  if (members.length > MAX_GROUP_MEMBERS) throw new Error("group_member_limit");
}

function needPeople(members: readonly string[]): void {
  if (!members.every(isPersonId)) throw new Error("not_a_person");
}

function needShortName(name: string): void {
  if (isNameTooLong(name)) throw new Error("group_name_too_long");
}

/** Groups that are as they were stay the same objects, and aren't drawn anew. */
function keepSame(before: readonly Group[], now: readonly Group[]): Group[] {
  const shown = new Map(before.map((group) => [group.id, group]));
  // Order and contents come from `now`; only the objects are taken from `before`. The comparison
  // depends on the order of keys too: the same fields in another order count as a change, which
  // costs a redraw and nothing else.
  return now.map((group) => {
    const old = shown.get(group.id);
    return old && JSON.stringify(old) === JSON.stringify(group) ? old : group;
  });
}

/** Changes to one group follow one another. */
const inGroupsTurn = <T>(groupId: string, work: () => Promise<T>): Promise<T> =>
  inTurn(locks.group(groupId), ifStillShown(work));

/** Without the role that somebody had, or with another one. */
function rolesWith(group: Group, orvelId: string, role: GroupRole) {
  // Taking the ID out of both lists first keeps anybody from holding two roles. With admins [a, b]
  // and moderators [c], making b a "mod" gives admins [a] and moderators [c, b]. A list that runs
  // empty becomes undefined.
  const others = (ids: string[] = []) => ids.filter((id) => id !== orvelId);
  const admins = [...others(group.admins), ...(role === "admin" ? [orvelId] : [])];
  const moderators = [...others(group.moderators), ...(role === "mod" ? [orvelId] : [])];
  return {
    admins: admins.length > 0 ? admins : undefined,
    moderators: moderators.length > 0 ? moderators : undefined,
  };
}

/** By the user, who is still among the members then: nobody is whom others have removed. */
const isBeingLeft = ({ removed, members }: Group): boolean =>
  removed === true && members.includes(currentIdentity()?.orvelId ?? "");

/** Whoever comes back later is a plain member, if the owner removes them. */
function demotion(group: Group, orvelId: string): Partial<Group> | null {
  const identity = currentIdentity();
  if (!identity || resolveRole(group, orvelId) === "member") return null;
  const roles = rolesWith(group, orvelId, "member");
  const governance = signGovernance(identity, { ...group, ...roles });
  // Without a signature the roles stay as they are too, so that the lists don't part from what was
  // signed.
  return governance && { ...roles, ...governance };
}

/** The groups of the active profile. Rows are written first; the list changes after them. */
export const useGroups = create<GroupsState>()((set, get) => {
  const find = (groupId: string) => get().groups.find(({ id }) => id === groupId);

  /** As it is now. */
  const findStored = async (groupId: string): Promise<Group | null> =>
    isDuress() ? (find(groupId) ?? null) : getGroup(groupId);

  /** Null also where nothing can be changed in it any more. */
  async function findToChange(groupId: string): Promise<Group | null> {
    const group = await findStored(groupId);
    return group?.removed ? null : group;
  }

  // The jobs are made before anything is written: if that fails, row and list stay untouched. They
  // are then saved in the same call as the row, and sending starts only after that.
  async function store(group: Group, announcement?: Announcement): Promise<void> {
    const identity = currentIdentity();
    const jobs =
      identity && announcement && !isDuress()
        ? await announcementOf(identity, group, announcement)
        : null;
    const removes = announcement?.kind === "metadata" ? announcement.removes : undefined;
    // Filled during the write and read when showing, which follows it: the IDs in this chat whose
    // delivery is now to be shown as "sent".
    let ended: string[] = [];
    await storeThenShow(
      async () => {
        ended = await saveGroup(group, jobs, removes);
      },
      () => {
        showGroup(group);
        for (const id of ended) useMessages.getState().showDelivery(group.id, id, "sent");
      },
    );
    if (identity && jobs) sendAnnouncements(identity);
  }

  /** A change of name, picture or members. Null where there is nothing to do. */
  const changeMetadata = (
    groupId: string,
    change: (group: Group) => Partial<Group> | null | Promise<Partial<Group>>,
    announcement: Announcement = { kind: "metadata" },
  ): Promise<Group | null> =>
    inGroupsTurn(groupId, async () => {
      // Read within the turn. Two additions in quick succession would otherwise both start from
      // the same members, and the second would drop whom the first had added.
      const group = await findToChange(groupId);
      const fields = group && (await change(group));
      if (!group || !fields) return null;
      const next = { ...group, ...fields };
      const identity = currentIdentity();
      // Counting comes before signing because `signChange` is given the counted group. The new
      // signature is spread last, over the old one that `next` still carries.
      const changes = { ...next, counts: countChange(group, next) };
      const counted = { ...next, counts: noteChanges(group, changes, identity?.orvelId ?? "") };
      const signature = identity && signChange(identity, counted, group);
      // Whoever has an identity but gets no signature changes nothing, and the caller sees the
      // same null as for "nothing to do". Without an identity the change is stored unsigned and
      // told to nobody.
      if (identity && !signature) return null;
      const changed = { ...counted, ...signature };
      await store(changed, announcement);
      return changed;
    });

  /** Of rights and roles, which are the owner's to change. `change`: null where there is nothing to do. */
  const changeGovernance = (
    groupId: string,
    change: (group: Group) => Partial<Group> | null,
  ): Promise<void> =>
    inGroupsTurn(groupId, async () => {
      const group = await findToChange(groupId);
      const fields = group && change(group);
      const identity = currentIdentity();
      if (!fields || !identity) return;
      const next = { ...group, ...fields };
      const governance = signGovernance(identity, next);
      // A refused signature ends it silently, with nothing stored.
      if (governance) await store({ ...next, ...governance }, { kind: "metadata" });
    });

  /** Others have refused the list so far: whoever may sign it tells it anew. */
  const repair = (groupId: string): Promise<void> =>
    inGroupsTurn(groupId, async () => {
      const identity = currentIdentity();
      const group = await getGroup(groupId);
      // Judged again here, as the group may have changed since `hydrate` picked it out.
      const sound = group && repaired(group);
      if (!sound || !identity) return;
      const maySign = !sound.removed && resolveRole(sound, identity.orvelId) !== "member";
      // A plain member, or somebody who is out of the group, mends only the copy on this phone.
      if (!maySign) return store(sound);
      const { rosterVersion = 1 } = sound;
      // A higher version marks the mended list as newer than the one refused. A group without a
      // version counts as 1 and goes out as 2.
      const next = { ...sound, rosterVersion: rosterVersion + 1 };
      const signed = {
        ...next,
        ...signMetadata(identity, next),
        ...signGovernance(identity, next),
      };
      await store(signed, { kind: "metadata" });
    });

  async function forget(group: Group, announcement: Announcement): Promise<void> {
    const { id: groupId } = group;
    const identity = currentIdentity();
    if (identity && !isDuress()) {
      // Whoever is out already has no leave to announce, but an owner's dissolving is told even
      // then.
      const isToldToOthers = !group.removed || announcement.kind === "dissolved";
      const jobs = isToldToOthers ? await announcementOf(identity, group, announcement) : null;
      // The mark is stored along with the jobs before anything is deleted. If the app stops in
      // between, `hydrate` finds a removed group that still lists the user, and `finishLeaving`
      // does the rest.
      await saveGroup({ ...group, removed: true }, jobs);
      await noteLeftGroup(group, leavingCountOf(group, identity.orvelId));
    }
    await closeGroup(groupId);
    if (identity && !isDuress()) sendAnnouncements(identity);
  }

  /** The others have been told already, or are with what waits. */
  const finishLeaving = (groupId: string): Promise<void> =>
    inGroupsTurn(groupId, async () => {
      const identity = currentIdentity();
      if (!identity) return;
      // Fails while profiles are changed: the identity is still that of the one before.
      await runForProfile(identity.secretKey.slot, async (checkProfile) => {
        const group = await getGroup(groupId);
        // By its turn the group may be gone, or no longer one that the user is leaving.
        if (!group || !isBeingLeft(group)) return;
        // What these hold of the group goes with it, and they may not have been read yet.
        const { hydrated, hydrate } = usePreferences.getState();
        if (!hydrated) await hydrate();
        await useScheduledMessages.getState().loadPending();
        // The reads above gave time for a change of profile, so this is asked again before rows
        // are deleted.
        checkProfile();
        await noteLeftGroup(group, leavingCountOf(group, identity.orvelId));
        await closeGroup(groupId);
      });
    });

  return {
    groups: [],

    hydrate: async () => {
      if (isDuress()) return; // those that were made there are nowhere else
      const loaded = await readToShow(loadGroups);
      if (!loaded) return;
      // A group that is half left stays hidden from the start, not only once its rows are gone.
      const present = loaded.filter((group) => !isBeingLeft(group));
      set(({ groups }) => ({ groups: keepSame(groups, present) }));
      // What fails here is tried again at the next start.
      await Promise.allSettled([
        ...loaded.filter(isBeingLeft).map(({ id }) => finishLeaving(id)),
        ...present.filter(repaired).map(({ id }) => repair(id)),
      ]);
    },

    createGroup: async (name, members, avatarColor, imageUri) => {
      needRoom(members);
      needPeople(members);
      needShortName(name);
      // Made first, because the picture's file is named after it. No turn is taken, as nothing
      // else knows this ID yet.
      const id = randomGroupId();
      // Copying the picture takes time. If other data is shown by the end of it, the group must
      // not be stored there, and creating it fails.
      const isStillShown = rememberShownData();
      const group: Group = {
        id,
        name: storableName(name),
        members: [...members],
        createdAt: Date.now(),
        avatarColor,
        avatarImage: imageUri ? await keepGroupPicture(id, imageUri) : undefined,
        rosterVersion: 1,
        counts: { people: Object.fromEntries(members.map((member) => [member, 1])), info: 0 },
      };
      if (!isStillShown()) throw new ProfileChangedError();
      const identity = currentIdentity();
      const signed = identity ? { ...group, ...signMetadata(identity, group) } : group;
      // Roles and rights are signed on top of the signed metadata. Members [a, b] start with the
      // counts { a: 1, b: 1 }, and `info` with 0.
      const created = { ...signed, ...(identity && signGovernance(identity, signed)) };
      await store(created, { kind: "metadata" });
      return created;
    },

    renameGroup: async (groupId, typedName) => {
      // Cleaned before it is measured and compared: " Friends " typed for a group called "Friends"
      // is no change, and nothing is signed or sent.
      const name = storableName(typedName);
      needShortName(name);
      await changeMetadata(groupId, (group) => (group.name === name ? null : { name }));
    },

    updateGroupAvatar: async (groupId, imageUri) => {
      const kept = imageUri ? await keepGroupPicture(groupId, imageUri) : undefined;
      let replaced: string | undefined;
      const changed = await changeMetadata(groupId, ({ avatarImage }) => {
        // Noted within the turn, since an earlier change may have replaced the picture while this
        // one waited.
        replaced = avatarImage;
        forgetPictureSent(groupId);
        return { avatarImage: kept };
      }).catch(async (error) => {
        // The row still points to the old picture, so it is the new copy that goes.
        await removeGroupPicture(kept);
        throw error;
      });
      // One of the two files is left over: the old one after a change, the new one where nothing
      // was changed. The old one goes only after the row has stopped pointing to it.
      await removeGroupPicture(changed ? replaced : kept);
    },

    addMember: async (groupId, orvelId) => {
      needPeople([orvelId]);
      await changeMetadata(groupId, (group) => {
        const { members, rosterVersion = 1 } = group;
        // Comes before the limits, so that adding a member again is no error even in a full group.
        if (members.includes(orvelId)) return null;
        needRoom([...members, orvelId]);
        // A list that is short enough can still be refused here, by what `hasRoomFor` makes of the
        // group and of who adds.
        if (!hasRoomFor(group, orvelId, currentIdentity()?.orvelId))
          throw new Error("group_member_limit");
        return { members: [...members, orvelId], rosterVersion: rosterVersion + 1 };
      });
    },

    removeMember: async (groupId, orvelId) => {
      const changed = await changeMetadata(
        groupId,
        (group) => {
          const { members, rosterVersion = 1 } = group;
          if (!members.includes(orvelId)) return null;
          return {
            members: members.filter((id) => id !== orvelId),
            rosterVersion: rosterVersion + 1,
            ...demotion(group, orvelId),
          };
        },
        { kind: "metadata", removes: [orvelId] },
      );
      const identity = currentIdentity();
      // Keys are renewed only once the removal is stored, and for the members left in that stored
      // group, not for those in the list that was shown before.
      if (!changed || !identity || isDuress()) return;
      // The change stands without it: everybody has stopped writing to whoever was removed.
      void rekeyAfterRemoval(identity, groupId, changed.members).catch(() => {});
    },

    setGroupPermission: (groupId, permissions) =>
      changeGovernance(groupId, (group) => ({
        permissions: { ...effectivePermissions(group), ...permissions },
      })),

    setMemberRole: (groupId, orvelId, role) =>
      changeGovernance(groupId, (group) =>
        orvelId === group.adminId ? null : rolesWith(group, orvelId, role),
      ),

    acceptGroupInvite: (groupId) =>
      inGroupsTurn(groupId, async () => {
        const group = await findToChange(groupId);
        // Stored without an announcement: the others aren't told.
        if (group?.pending) await store({ ...group, pending: undefined });
      }),

    leaveGroup: (groupId) =>
      inGroupsTurn(groupId, async () => {
        // Takes removed groups as well, unlike the changes above: somebody whom others have put
        // out must still be able to clear the group from the phone.
        const group = await findStored(groupId);
        if (group) await forget(group, { kind: "left" });
      }),

    dissolveGroup: (groupId) =>
      inGroupsTurn(groupId, async () => {
        const group = await findStored(groupId);
        // The first test matters where the group has no owner and there is no identity: undefined
        // would equal undefined, and the group would be dissolved.
        if (!group?.adminId || group.adminId !== currentIdentity()?.orvelId) return;
        await forget(group, { kind: "dissolved" });
      }),
  };
});

/** For another profile, or none. */
export function emptyGroups(): void {
  // Empties the list in memory only; the stored rows stay.
  useGroups.setState({ groups: [] });
  emptyPolls();
}

/** For a group that is stored already. */
export function showGroup(group: Group): void {
  // A known group keeps its place. A new one goes to the front, which fits a list with the latest
  // first.
  useGroups.setState(({ groups }) =>
    groups.some(({ id }) => id === group.id)
      ? { groups: groups.map((other) => (other.id === group.id ? group : other)) }
      : { groups: [group, ...groups] },
  );
}

/** Nothing of the group is left on this phone. The caller holds its lock. */
export async function closeGroup(groupId: string): Promise<void> {
  const { leftGroupIds, set } = usePreferences.getState();
  if (!leftGroupIds.includes(groupId)) {
    // Noted before anything is deleted; when that fails, the deletion goes on all the same.
    await set("leftGroupIds", [...leftGroupIds, groupId]).catch(() => {});
  }
  await useScheduledMessages.getState().cancelAllTo(groupId);
  await storeThenShow(
    async () => {
      await deleteContactMessages(groupId);
      await deletePollsOf(groupId);
      // The group's own row goes last. As long as it stands, marked as removed, the next `hydrate`
      // can find it and carry on after a failure.
      await deleteGroup(groupId);
    },
    () => useGroups.setState(({ groups }) => ({ groups: groups.filter((g) => g.id !== groupId) })),
  );
  await useMessages.getState().clearChat(groupId, { keepsTimer: false });
  // Told only after the row is deleted, because another group may take the ID from then on.
  if (!isDuress()) groupIsGone(groupId);
  await forgetMute(groupId);
}

/** The settings would go on listing it, under an ID that tells nobody anything. */
async function forgetMute(groupId: string): Promise<void> {
  const { mutedChats, mutedChatsUntil, set } = usePreferences.getState();
  if (!mutedChats.includes(groupId)) return;
  const others = mutedChats.filter((id) => id !== groupId);
  // A failure in either setting is swallowed: by now the group is gone, and a leftover mute
  // mustn't make leaving fail.
  await Promise.allSettled([
    set("mutedChats", others),
    set("mutedChatsUntil", without(mutedChatsUntil, groupId)),
  ]);
}
