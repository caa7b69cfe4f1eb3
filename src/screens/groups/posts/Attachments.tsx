/*
 * Shows what a post carries besides its text, with four buttons that add or edit it. What is
 * attached is read from work.draft. Picture and file are added by work.attach and removed by
 * work.detach, while poll and link are written in a sheet and set or cleared by work.change. The
 * only state kept here is which of the two sheets is open.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import type { IconName } from "@/components/icons";
import { Picture } from "@/components/Picture";
import type { ThemePalette } from "@/theme";
import { shortName } from "./draft";
import { LinkComposerModal } from "./LinkComposerModal";
import { PollComposerModal } from "./PollComposerModal";
import type { PostWork } from "./usePostDraft";

/**
 * Handed to shortName for the title of the file's card. The name on the picture isn't shortened
 * that way: its badge is held to one line instead.
 */
const LONGEST_FILE_NAME = 30;

/** What goes with the text, and the buttons that add it. */
export function Attachments({ t, work }: { t: ThemePalette; work: PostWork }) {
  const { t: translate } = useTranslation();
  // One value for both sheets, so they can't be visible together; null means that neither is. The
  // buttons below and the edit taps on the cards set it, and closing or saving sets it back.
  const [editing, setEditing] = useState<"poll" | "link" | null>(null);
  const { image, file, poll, link } = work.draft;
  const close = () => setEditing(null);
  // The order of picture, file, poll and link is fixed, whatever was added first. The four buttons
  // stay when something is attached: for a poll or a link they then open the sheet with the
  // present one, as a tap on its card does.
  return (
    <>
      {image ? (
        <View style={[styles.image, { borderColor: t.border, borderRadius: t.radius }]}>
          <Picture uri={image.path} style={styles.fill} />
          <View style={[styles.remove, { backgroundColor: t.surface }]}>
            <IconButton
              t={t}
              icon="X"
              label={translate("groupPosts.removeImage")}
              onPress={() => work.detach("image")}
            />
          </View>
          <View style={[styles.badge, { backgroundColor: t.surface }]}>
            <AppText t={t} kind="label" numberOfLines={1}>
              {`${translate("groupPosts.exifStripped")} · ${image.name}`}
            </AppText>
          </View>
        </View>
      ) : null}
      {file ? (
        <AttachmentCard
          t={t}
          icon="PaperClip"
          title={shortName(file.name, LONGEST_FILE_NAME)}
          removeLabel={translate("groupPosts.removeFile")}
          onRemove={() => work.detach("file")}
        />
      ) : null}
      {poll ? (
        <AttachmentCard
          t={t}
          icon="Poll"
          title={poll.question}
          sub={translate("groupPosts.pollOptionsCount", { n: poll.options.length })}
          editLabel={translate("groupPosts.editPoll")}
          onEdit={() => setEditing("poll")}
          removeLabel={translate("groupPosts.removePoll")}
          onRemove={() => work.change({ poll: null })}
        />
      ) : null}
      {link ? (
        <AttachmentCard
          t={t}
          icon="Globe"
          title={link.replace(/^https?:\/\//i, "")}
          editLabel={translate("groupPosts.editLink")}
          onEdit={() => setEditing("link")}
          removeLabel={translate("groupPosts.removeLink")}
          onRemove={() => work.change({ link: null })}
        />
      ) : null}
      <View style={styles.kinds}>
        <KindButton
          t={t}
          icon="Image"
          name="mediaImage"
          onPress={() => void work.attach("image")}
        />
        <KindButton
          t={t}
          icon="PaperClip"
          name="mediaFile"
          onPress={() => void work.attach("file")}
        />
        <KindButton t={t} icon="Poll" name="mediaPoll" onPress={() => setEditing("poll")} />
        <KindButton t={t} icon="Link" name="mediaLink" onPress={() => setEditing("link")} />
      </View>
      <PollComposerModal
        t={t}
        visible={editing === "poll"}
        initial={poll}
        onClose={close}
        onSave={(next) => {
          // Replaces the whole poll, so a post has one at most. The sheet doesn't close itself
          // after saving, which is why close follows here.
          work.change({ poll: next });
          close();
        }}
      />
      <LinkComposerModal
        t={t}
        visible={editing === "link"}
        initial={link}
        onClose={close}
        onSave={(next) => {
          work.change({ link: next });
          close();
        }}
      />
    </>
  );
}

interface AttachmentCardProps {
  t: ThemePalette;
  icon: IconName;
  title: string;
  /**
   * No second line is drawn without it. The poll's card uses it for the number of options.
   */
  sub?: string;
  /**
   * Read out together with the title, as "<editLabel>: <title>". It belongs with onEdit: poll and
   * link give both, the file gives neither.
   */
  editLabel?: string;
  onEdit?: () => void;
  removeLabel: string;
  onRemove: () => void;
}

/**
 * One row with two separate targets: the wide part edits and the X removes. They are siblings, not
 * nested, so each has its own press handler. Without onEdit the wide part is disabled and has no
 * button role, which leaves the X as the only thing to press.
 */
function AttachmentCard(props: AttachmentCardProps) {
  const { t, icon, title, sub, editLabel, onEdit, removeLabel, onRemove } = props;
  return (
    <View style={[styles.card, { backgroundColor: t.surface2, borderRadius: t.radius }]}>
      <Pressable
        role={onEdit && "button"}
        aria-label={editLabel && `${editLabel}: ${title}`}
        disabled={!onEdit}
        onPress={onEdit}
        style={styles.about}
      >
        <Icon name={icon} size={20} color={t.accent} />
        <View style={styles.grow}>
          <AppText t={t} numberOfLines={1}>
            {title}
          </AppText>
          {sub ? (
            <AppText t={t} kind="label" numberOfLines={1}>
              {sub}
            </AppText>
          ) : null}
        </View>
      </Pressable>
      <IconButton t={t} icon="X" label={removeLabel} onPress={onRemove} />
    </View>
  );
}

interface KindButtonProps {
  t: ThemePalette;
  icon: IconName;
  /** The key of its text. */
  name: string;
  onPress: () => void;
}

/**
 * Builds the key of its text from the name: "mediaPoll" becomes "groupPosts.mediaPoll". A search
 * for the whole key doesn't lead here, so whoever renames such a translation has to change the
 * name given above too.
 */
function KindButton({ t, icon, name, onPress }: KindButtonProps) {
  const { t: translate } = useTranslation();
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={({ pressed }) => [
        styles.kind,
        { backgroundColor: pressed ? t.surface3 : t.surface2, borderRadius: t.radius },
      ]}
    >
      <Icon name={icon} size={20} color={t.text} />
      <AppText t={t} kind="label" numberOfLines={1} style={styles.kindName}>
        {translate(`groupPosts.${name}`)}
      </AppText>
    </Pressable>
  );
}

/**
 * The four buttons share a row by their minWidth of 21%: on a row of 340 they need 4 × 71.4 plus
 * three gaps of 8, about 310, and flexGrow spreads the rest. A fifth would wrap, as 5 × 21% is
 * more than the row. The X and the badge lie over the picture by absolute position, so they take
 * no room from it.
 */
const styles = StyleSheet.create({
  image: { aspectRatio: 16 / 9, borderWidth: 1, overflow: "hidden" },
  fill: { width: "100%", height: "100%" },
  remove: { position: "absolute", top: 8, right: 8, borderRadius: 24 },
  badge: {
    position: "absolute",
    left: 8,
    right: 8,
    bottom: 8,
    borderRadius: 8,
    paddingHorizontal: 8,
    paddingVertical: 4,
  },
  card: { flexDirection: "row", alignItems: "center", minHeight: 56 },
  about: {
    flex: 1,
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 56,
    paddingLeft: 16,
  },
  grow: { flex: 1 },
  kinds: { flexDirection: "row", flexWrap: "wrap", gap: 8 },
  kindName: { letterSpacing: 0 },
  kind: {
    flexGrow: 1,
    minWidth: "21%",
    minHeight: 60,
    alignItems: "center",
    justifyContent: "center",
    gap: 4,
    paddingHorizontal: 6,
  },
});
