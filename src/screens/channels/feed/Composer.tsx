import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { Modal } from "@/components/Modal";
import { Picture } from "@/components/Picture";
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
import { type StagedPicture, stagePicture, tellPickFailure } from "@/screens/media/stagePicture";
import { VoiceRecorderScreen } from "@/screens/media/VoiceRecorderScreen";
import { useMessages } from "@/store/messages";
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

/**
 * As in a chat. Posts aren't stored before they have left: until then the words stay, also for whoever leaves
 * the page.
 */
function useChannelDraft(channelId: string) {
  const draft = useDraft(channelId);
  const { current, write } = draft;
  const mounted = useMounted();
  const forget = (sent: string) => {
    const kept = useMessages.getState().drafts[channelId];
    // Whoever has left may have come back, and be writing something else.
    if (mounted.current || kept === sent) draft.forget(sent);
  };
  const stored = useMessages((s) => s.drafts[channelId]);
  const before = useRef(stored);
  const isBegun = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: when something else has changed what is stored
  useEffect(() => {
    if (before.current && !stored) forget(before.current); // posted from the page as it was open before
    if (stored && !isBegun.current && !current()) write(stored); // this page was opened first of all
    before.current = stored;
  }, [stored]);
  const onChange = (reported: string) => {
    isBegun.current = true;
    draft.field.onChange(reported);
  };
  return { ...draft, forget, field: { ...draft.field, onChange } };
}

/** By channel, until it is posted: who comes back meanwhile and sends it again doesn't post it twice. */
const draftIds = perProfile(() => new Map<string, string>());

function draftIdOf(channelId: string): string {
  const id = draftIds().get(channelId) ?? randomUuid();
  draftIds().set(channelId, id);
  return id;
}

interface ComposerProps {
  channelId: string;
  /** Whoever may not any more keeps the words. */
  mayPost: boolean;
}

export function Composer({ channelId, mayPost }: ComposerProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { top } = useSafeAreaInsets();
  const { text, current, field, forget } = useChannelDraft(channelId);
  const picked = usePicked();
  const voice = useVoiceNotes(channelId);
  const [image, setImage, lendImage] = useStagedImage();
  const [isSending, setSending] = useState(false);
  const [isPickingGif, setPickingGif] = useState(false);
  const [isRecording, setRecording] = useState(false);
  const [isScheduling, setScheduling] = useState(false);
  const isEmpty = text.trim() === "" && !image;
  const canSchedule = !isEmpty && !isSending;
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
    const written = current().trim();
    if (isSending || !(written || image)) return;
    const isStillShown = rememberShownData();
    const draftId = draftIdOf(channelId);
    setSending(true);
    if (await lendImage(() => postText(channelId, draftId, written, image))) {
      if (draftIds().get(channelId) === draftId) draftIds().delete(channelId);
      if (written && isStillShown()) forget(written);
    }
    setSending(false);
  };

  const schedule = async (sendAt: number) => {
    const written = current().trim();
    if (isSending || !(written || image)) return;
    const isStillShown = rememberShownData();
    setSending(true);
    const schedule = () => postLater(channelId, written, image, sendAt);
    const isScheduled = await lendImage(() => orTell("common.error", schedule), true);
    setSending(false);
    if (!isScheduled || !isStillShown()) return;
    if (written) forget(written);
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
        {canSchedule ? (
          <IconButton
            t={t}
            icon="Clock"
            label={translate("channels.schedulePost")}
            onPress={() => setScheduling(true)}
          />
        ) : null}
        <Pressable
          role="button"
          aria-label={translate("channels.sendOrSchedule")}
          aria-busy={isSending}
          disabled={isEmpty || isSending}
          onPress={() => void send()}
          onLongPress={canSchedule ? () => setScheduling(true) : undefined}
          style={({ pressed }) => [
            styles.send,
            { backgroundColor: isEmpty || isSending ? t.surface3 : t.accent },
            pressed && styles.pressed,
          ]}
        >
          {isSending ? (
            <ActivityIndicator color={t.textDim} />
          ) : (
            <Icon name="Send" size={20} color={isEmpty ? t.textDim : t.accentInk} />
          )}
        </Pressable>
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
  send: { width: 48, height: 48, alignItems: "center", justifyContent: "center", borderRadius: 24 },
  pressed: { opacity: 0.8 },
  recorder: { flex: 1 },
});
