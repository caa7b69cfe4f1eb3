/*
 * Lets a member write a channel post, with or without a picture, and send it now or at a chosen
 * time; GIFs, stickers and voice notes go out on their own. The words come from useDraft, the
 * picture and the sending flags from useUnposted, both asked by channel, so a composer that is
 * opened again can show a post still on its way. Sending and scheduling both pass through `lend`,
 * which raises isSending; its caller has to lower it. Ids for retries are kept in maps outside the
 * component.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Keyboard, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { IconButton } from "@/components/IconButton";
import { Modal } from "@/components/Modal";
import { Picture } from "@/components/Picture";
import { SendButton } from "@/components/SendButton";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { useFieldHint } from "@/components/useFieldHint";
import { useMounted } from "@/components/useMounted";
import { randomUuid } from "@/crypto/uuid";
import { perProfile } from "@/db/local";
import { discardFiles } from "@/platform/files/discardFiles";
import { useDraft } from "@/screens/chats/chat/useDraft";
import { SchedulePicker } from "@/screens/chats/schedule/SchedulePicker";
import { GifButton } from "@/screens/media/GifButton";
import { GifPicker } from "@/screens/media/GifPicker";
import { stagePicture, tellPickFailure } from "@/screens/media/stagePicture";
import { VoiceRecorderScreen } from "@/screens/media/VoiceRecorderScreen";
import type { PostPicture } from "@/store/channels/unposted";
import { rememberShownData } from "@/store/shownData";
import { type ThemePalette, useTheme } from "@/theme";
import { orTell } from "../alerts";
import { CopyButton } from "./CopyButton";
import { postGif, postLater, postSticker, postText } from "./posting";
import { useUnposted } from "./useUnposted";
import { useVoiceNotes } from "./useVoiceNotes";
import { VoiceNotes } from "./VoiceNotes";

/** One that was never sent goes with the composer. After a failure it waits for another try, as the text does. */
function usePicture({ now, change }: ReturnType<typeof useUnposted>) {
  const mounted = useMounted();
  // Puts another picture, or none, in place of the staged one, and discards the old file unless a
  // send is still using it.
  const replace = (next: PostPicture | null) => {
    if (next && !mounted.current) return discardFiles([next.path]); // it was still being made
    const { picture, isSending, isTried } = now();
    // It takes both flags. After a failure isTried is still true but nobody reads the file, so it
    // may go. A picture that arrived during a send has isTried false, so it isn't lent although
    // isSending is true. A lent file is left to `lend`, which discards it once the work has ended.
    const isLent = isSending && isTried;
    if (picture && !isLent) discardFiles([picture.path]);
    change({ picture: next, isTried: false });
  };
  /** The file stays until `work` has ended. False: it has failed. */
  const lend = async (
    work: (picture: PostPicture | null) => Promise<boolean>,
    isKeptAfter = false,
  ): Promise<boolean> => {
    // Remembered for the comparison after the wait, as the staged picture may be another by then.
    // isSending stays raised at the end, so that the caller can finish with the words first.
    const { picture } = now();
    // Has to come before the wait: isSending makes canSend refuse a second tap, and isTried keeps
    // the file when the composer goes meanwhile.
    change({ isSending: true, isTried: true });
    const isDone = await work(picture);
    const isReplaced = now().picture !== picture;
    if (isDone && !isReplaced) change({ picture: null });
    // Once done, the file goes, replaced or not, unless it is to be kept. After a failure it goes
    // only if it was replaced, since no composer shows it any more; otherwise it stays for another
    // try.
    if (picture && (isDone ? !isKeptAfter : isReplaced)) discardFiles([picture.path]);
    return isDone;
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: when the composer goes
  useEffect(
    () => () => {
      // Asks now() because the effect runs once and would otherwise see the state of the first
      // render. A tried picture is left alone: it is being sent or waits for another try.
      if (!now().isTried) replace(null);
    },
    [],
  );
  return { replace, lend };
}

/** By channel and what was tapped. After a failure, another tap on the same one is another try. */
const failedPicks = perProfile(() => new Map<string, string>());

/** Stickers and GIFs go out at a tap. */
function usePicked(channelId: string, { now, change }: ReturnType<typeof useUnposted>) {
  return async (picked: string, post: (draftId: string) => Promise<boolean>) => {
    const failed = failedPicks();
    // The channel is part of the key, so the same GIF that failed in two channels keeps an id for
    // each.
    const key = `${channelId} ${picked}`;
    const draftId = failed.get(key) ?? randomUuid();
    failed.delete(key); // tapped twice in a row, it is meant twice
    // A count, not a flag: with two picks under way it goes 0, 1, 2, 1, 0, and the status row
    // stays until the last one has ended. It is read anew before each change, as others may have
    // moved it during the wait.
    change({ picked: now().picked + 1 });
    if (!(await post(draftId))) failed.set(key, draftId);
    change({ picked: now().picked - 1 });
  };
}

/** By channel, until it is posted: who sends it again after a failure doesn't post it twice. */
const draftIds = perProfile(() => new Map<string, string>());

/** Gives what forgets it, too. */
function takeDraftId(channelId: string): [id: string, forget: () => void] {
  const ids = draftIds();
  const id = ids.get(channelId) ?? randomUuid();
  // Stored before anything is sent, so that a try after a failure finds the same id.
  ids.set(channelId, id);
  // Compares first: if the channel has been given another id meanwhile, that one stays. The map is
  // held from the start, so both steps work on the same one.
  return [id, () => ids.get(channelId) === id && ids.delete(channelId)];
}

interface ComposerProps {
  channelId: string;
  /** Whoever may not any more keeps the words. */
  mayPost: boolean;
}

/** Posts aren't stored before they have left: until then the words stay, also for whoever leaves the page. */
export function Composer({ channelId, mayPost }: ComposerProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { top } = useSafeAreaInsets();
  const { text, current, field, clearOnceSent } = useDraft(channelId);
  const here = useUnposted(channelId);
  const { now, change } = here;
  const { picture, isSending, picked } = here.unposted;
  const { replace: setPicture, lend: lendPicture } = usePicture(here);
  const sendPicked = usePicked(channelId, here);
  const voice = useVoiceNotes(channelId);
  // One value for all three panels, so opening one closes the others.
  const [open, setOpen] = useState<"gifs" | "recorder" | "schedule" | null>(null);
  const close = () => setOpen(null);
  // Spaces alone count as empty. When empty, the GIF and microphone buttons are offered; otherwise
  // the clock is, unless something is being sent.
  const isEmpty = text.trim() === "" && !picture;
  // Looks at the state at the moment of the call, not of the last render, so two quick taps can't
  // both get through.
  const canSend = () => !now().isSending && Boolean(current().trim() || now().picture);
  const hint = useFieldHint(translate("channels.composePlaceholder"), 4);

  const attach = async () => {
    close();
    try {
      const staged = await stagePicture("channelposts");
      // Without a result the earlier picture stays. If the composer went away during the staging,
      // setPicture discards the new file.
      if (staged) setPicture(staged);
    } catch (error) {
      tellPickFailure(error);
    }
  };
  const send = async () => {
    if (!canSend()) return;
    // Words and `clear` are both taken before the wait, because the field can be edited while the
    // post is on its way. If "Hi" is sent and the field then reads "Hi Bring water", "Bring water"
    // is left.
    const written = current().trim();
    const clear = clearOnceSent();
    const [draftId, forgetId] = takeDraftId(channelId);
    // After a failure neither the words nor the id are dropped, so the next try goes out under the
    // same id.
    if (await lendPicture((sent) => postText(channelId, draftId, written, sent))) {
      await clear();
      forgetId();
    }
    // Comes after the clearing. Lowered earlier, it would let the words that were just posted be
    // sent again while they are still in the field.
    change({ isSending: false });
  };

  const schedule = async (sendAt: number) => {
    if (!canSend()) return;
    const written = current().trim();
    const clear = clearOnceSent();
    // Taken before the wait and asked after it. If the answer is no, the draft isn't cleared and
    // no alert appears.
    const isStillShown = rememberShownData();
    // The `true` keeps the file after success, since the scheduled post still needs its picture.
    const isScheduled = await lendPicture(
      (sent) => orTell("common.error", () => postLater(channelId, written, sent, sendAt)),
      true,
    );
    change({ isSending: false });
    if (!isScheduled || !isStillShown()) return;
    await clear();
    themedAlert(translate("channels.postScheduledTitle"), translate("channels.postScheduledDesc"));
  };

  // Stands below the hooks, so that their number stays the same when mayPost changes while the
  // composer is shown.
  if (!mayPost) return text.trim() ? <UnsentText t={t} text={text.trim()} /> : null;
  return (
    <View>
      <VoiceNotes t={t} notes={voice.notes} onSendAgain={voice.sendAgain} onRemove={voice.remove} />
      {picked > 0 ? (
        <View role="status" style={[styles.picked, { borderTopColor: t.divider }]}>
          <AppText t={t} color={t.textDim} style={styles.recorder}>
            {translate("channels.sendingPicked")}
          </AppText>
          <ActivityIndicator color={t.accent} />
        </View>
      ) : null}
      {picture ? (
        <View style={styles.staged}>
          <Picture uri={picture.path} style={styles.preview} />
          <IconButton
            t={t}
            icon="X"
            label={translate("channels.removeImage")}
            disabled={isSending}
            onPress={() => setPicture(null)}
          />
          <AppText t={t} kind="label">
            {translate("groupPosts.exifStripped")}
          </AppText>
        </View>
      ) : null}
      <View style={styles.line}>
        <IconButton
          t={t}
          icon="Image"
          label={translate("channels.attachImage")}
          disabled={isSending}
          onPress={() => void attach()}
        />
        {isEmpty ? (
          <>
            <GifButton
              t={t}
              label={translate("channels.attachGif")}
              isOpen={open === "gifs"}
              disabled={isSending}
              onPress={() => {
                Keyboard.dismiss();
                setOpen(open === "gifs" ? null : "gifs");
              }}
            />
            <IconButton
              t={t}
              icon="Mic"
              label={translate("channels.voiceNote")}
              disabled={isSending}
              onPress={() => setOpen("recorder")}
            />
          </>
        ) : null}
        <TextField
          t={t}
          multiline
          aria-label={translate("channels.composePlaceholder")}
          placeholder={hint}
          {...field}
          onFocus={() => {
            // This handler overrides the onFocus spread in from `field`, so it has to call that
            // one itself. Focusing the field also closes the GIF panel.
            field.onFocus();
            close();
          }}
          style={styles.field}
        />
        {isEmpty || isSending ? null : (
          <IconButton
            t={t}
            icon="Clock"
            label={translate("channels.schedulePost")}
            onPress={() => setOpen("schedule")}
          />
        )}
        <SendButton
          t={t}
          label={translate("channels.sendOrSchedule")}
          canSend={canSend}
          isBusy={isSending}
          onSend={() => void send()}
          hold={{ label: translate("channels.schedulePost"), open: () => setOpen("schedule") }}
        />
      </View>
      <GifPicker
        visible={open === "gifs"}
        onClose={close}
        onSelectGif={(url) => {
          // The panel closes at once and the status row tells of the sending. The address also
          // serves as the key under which a failed try keeps its id.
          close();
          const tooBig = translate("channels.gifTooBig");
          void sendPicked(url, (id) => postGif(channelId, id, url, tooBig));
        }}
        onSelectSticker={(token) => {
          close();
          void sendPicked(token, (id) => postSticker(channelId, id, token));
        }}
      />
      <SchedulePicker
        visible={open === "schedule"}
        onClose={close}
        onConfirm={(sendAt) => void schedule(sendAt)}
      />
      <Modal
        statusBarTranslucent
        visible={open === "recorder"}
        animationType="slide"
        onRequestClose={close}
      >
        <View style={[styles.recorder, { paddingTop: top, backgroundColor: t.bg }]}>
          <VoiceRecorderScreen
            onBack={close}
            onSend={(file, durationMs) => {
              close();
              voice.sendNew(file, durationMs);
            }}
          />
        </View>
      </Modal>
    </View>
  );
}

/**
 * Takes the composer's place when posting isn't allowed but words are left. Six lines at most are
 * shown, while the copy button gets the whole text.
 */
function UnsentText({ t, text }: { t: ThemePalette; text: string }) {
  const { t: translate } = useTranslation();
  return (
    <View style={[styles.unsent, { borderTopColor: t.divider }]}>
      <View style={styles.recorder}>
        <AppText t={t} kind="label">
          {translate("channels.unsentPost")}
        </AppText>
        <AppText t={t} selectable numberOfLines={6}>
          {text}
        </AppText>
      </View>
      <CopyButton t={t} text={text} />
    </View>
  );
}

const styles = StyleSheet.create({
  unsent: { flexDirection: "row", alignItems: "center", gap: 8, padding: 16, borderTopWidth: 1 },
  picked: {
    flexDirection: "row",
    alignItems: "center",
    minHeight: 52,
    paddingHorizontal: 16,
    borderTopWidth: 1,
  },
  staged: { flexDirection: "row", alignItems: "center", gap: 8, padding: 12, paddingBottom: 0 },
  preview: { width: 120, height: 120, borderRadius: 12 },
  line: {
    flexDirection: "row",
    alignItems: "flex-end",
    paddingLeft: 4,
    paddingRight: 12,
    paddingTop: 8,
  },
  field: { flex: 1, marginRight: 8 },
  recorder: { flex: 1 },
});
