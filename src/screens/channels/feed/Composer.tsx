import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { IconButton } from "@/components/IconButton";
import { Modal } from "@/components/Modal";
import { Picture } from "@/components/Picture";
import { SendButton } from "@/components/SendButton";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { useFieldHint } from "@/components/useFieldHint";
import { useLatestState } from "@/components/useLatestState";
import { useMounted } from "@/components/useMounted";
import { randomUuid } from "@/crypto/uuid";
import { perProfile } from "@/db/local";
import { discardFiles } from "@/platform/files/discardFiles";
import { useDraft } from "@/screens/chats/chat/useDraft";
import { SchedulePicker } from "@/screens/chats/schedule/SchedulePicker";
import { GifButton } from "@/screens/media/GifButton";
import { GifPicker } from "@/screens/media/GifPicker";
import { type StagedPicture, stagePicture, tellPickFailure } from "@/screens/media/stagePicture";
import { VoiceRecorderScreen } from "@/screens/media/VoiceRecorderScreen";
import { rememberShownData } from "@/store/shownData";
import { type ThemePalette, useTheme } from "@/theme";
import { orTell } from "../alerts";
import { CopyButton } from "./CopyButton";
import { postGif, postLater, postSticker, postText } from "./posting";
import { useVoiceNotes } from "./useVoiceNotes";
import { VoiceNotes } from "./VoiceNotes";

/** A picture that is neither sent nor taken away goes with the composer. */
function useStagedImage() {
  const [image, setImage] = useState<StagedPicture | null>(null);
  const owned = useRef<StagedPicture | null>(null);
  const mounted = useMounted();
  const replace = (next: StagedPicture | null) => {
    if (next && !mounted.current) return discardFiles([next.path]); // it was still being made
    if (owned.current) discardFiles([owned.current.path]);
    owned.current = next;
    setImage(next);
  };
  /** Until `work` has ended the file stays, also when the composer goes. False: it has failed. */
  const lend = async (work: () => Promise<boolean>, isKeptAfter = false): Promise<boolean> => {
    const lent = owned.current;
    owned.current = null;
    const isDone = await work();
    if (isDone) setImage(null);
    if (!isDone && mounted.current) owned.current = lent;
    else if (lent && !(isDone && isKeptAfter)) discardFiles([lent.path]);
    return isDone;
  };
  useEffect(
    () => () => {
      if (owned.current) discardFiles([owned.current.path]);
    },
    [],
  );
  return [image, replace, lend] as const;
}

/** Stickers and GIFs go out at a tap. After a failure, another tap on the same one is another try. */
function usePicked() {
  const failed = useRef(new Map<string, string>());
  const [sending, setSending] = useState(0);
  const mounted = useMounted();
  const send = async (picked: string, post: (draftId: string) => Promise<boolean>) => {
    const draftId = failed.current.get(picked) ?? randomUuid();
    failed.current.delete(picked); // tapped twice in a row, it is meant twice
    setSending((count) => count + 1);
    if (!(await post(draftId))) failed.current.set(picked, draftId);
    if (mounted.current) setSending((count) => count - 1);
  };
  return { isSending: sending > 0, send };
}

/** By channel, until it is posted: who comes back meanwhile and sends it again doesn't post it twice. */
const draftIds = perProfile(() => new Map<string, string>());

/** Gives what forgets it, too. */
function takeDraftId(channelId: string): [id: string, forget: () => void] {
  const ids = draftIds();
  const id = ids.get(channelId) ?? randomUuid();
  ids.set(channelId, id);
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
  const picked = usePicked();
  const voice = useVoiceNotes(channelId);
  const [image, setImage, lendImage] = useStagedImage();
  const [isSending, setSending, latestSending] = useLatestState(false);
  const [isPickingGif, setPickingGif] = useState(false);
  const [isRecording, setRecording] = useState(false);
  const [isScheduling, setScheduling] = useState(false);
  const isEmpty = text.trim() === "" && !image;
  const canSend = () => !latestSending.current && Boolean(current().trim() || image);
  const hint = useFieldHint(translate("channels.composePlaceholder"), 4);

  const attach = async () => {
    try {
      const staged = await stagePicture("channelposts");
      if (staged) setImage(staged);
    } catch (error) {
      tellPickFailure(error);
    }
  };
  const send = async () => {
    if (!canSend()) return;
    const written = current().trim();
    const clear = clearOnceSent();
    const [draftId, forgetId] = takeDraftId(channelId);
    setSending(true);
    if (await lendImage(() => postText(channelId, draftId, written, image))) {
      await clear();
      forgetId();
    }
    setSending(false);
  };

  const schedule = async (sendAt: number) => {
    if (!canSend()) return;
    const written = current().trim();
    const clear = clearOnceSent();
    const isStillShown = rememberShownData();
    setSending(true);
    const schedule = () => postLater(channelId, written, image, sendAt);
    const isScheduled = await lendImage(() => orTell("common.error", schedule), true);
    setSending(false);
    if (!isScheduled || !isStillShown()) return;
    await clear();
    themedAlert(translate("channels.postScheduledTitle"), translate("channels.postScheduledDesc"));
  };

  if (!mayPost) return text.trim() ? <UnsentText t={t} text={text.trim()} /> : null;
  return (
    <View>
      <VoiceNotes t={t} notes={voice.notes} onSendAgain={voice.sendAgain} onRemove={voice.remove} />
      {picked.isSending ? (
        <View role="status" style={[styles.picked, { borderTopColor: t.divider }]}>
          <AppText t={t} color={t.textDim} style={styles.recorder}>
            {translate("channels.sendingPicked")}
          </AppText>
          <ActivityIndicator color={t.accent} />
        </View>
      ) : null}
      {image ? (
        <View style={styles.staged}>
          <Picture uri={image.path} style={styles.preview} />
          <IconButton
            t={t}
            icon="X"
            label={translate("channels.removeImage")}
            disabled={isSending}
            onPress={() => setImage(null)}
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
              isOpen={isPickingGif}
              disabled={isSending}
              onPress={() => setPickingGif(!isPickingGif)}
            />
            <IconButton
              t={t}
              icon="Mic"
              label={translate("channels.voiceNote")}
              disabled={isSending}
              onPress={() => setRecording(true)}
            />
          </>
        ) : null}
        <TextField
          t={t}
          multiline
          aria-label={translate("channels.composePlaceholder")}
          placeholder={hint}
          {...field}
          style={styles.field}
        />
        {isEmpty || isSending ? null : (
          <IconButton
            t={t}
            icon="Clock"
            label={translate("channels.schedulePost")}
            onPress={() => setScheduling(true)}
          />
        )}
        <SendButton
          t={t}
          label={translate("channels.sendOrSchedule")}
          canSend={canSend}
          isBusy={isSending}
          onSend={() => void send()}
          hold={{ label: translate("channels.schedulePost"), open: () => setScheduling(true) }}
        />
      </View>
      <GifPicker
        visible={isPickingGif && isEmpty}
        onClose={() => setPickingGif(false)}
        onSelectGif={(url) => {
          setPickingGif(false);
          const tooBig = translate("channels.gifTooBig");
          void picked.send(url, (id) => postGif(channelId, id, url, tooBig));
        }}
        onSelectSticker={(token) => {
          setPickingGif(false);
          void picked.send(token, (id) => postSticker(channelId, id, token));
        }}
      />
      <SchedulePicker
        visible={isScheduling}
        onClose={() => setScheduling(false)}
        onConfirm={(sendAt) => void schedule(sendAt)}
      />
      <Modal
        statusBarTranslucent
        visible={isRecording}
        animationType="slide"
        onRequestClose={() => setRecording(false)}
      >
        <View style={[styles.recorder, { paddingTop: top, backgroundColor: t.bg }]}>
          <VoiceRecorderScreen
            onBack={() => setRecording(false)}
            onSend={(file, durationMs) => {
              setRecording(false);
              voice.sendNew(file, durationMs);
            }}
          />
        </View>
      </Modal>
    </View>
  );
}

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
