/*
 * Draws the bubbles of voice notes: the ordinary one with waveform, position and speed, and the
 * one that can be heard only once. Both leave playback to useAudio, which stops any other note
 * before it starts one. The ordinary bubble can be stopped, sought in and played again. The
 * view-once bubble offers only a start, and hearing it to the end deletes the message.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { MessageButton } from "@/components/MessageButton";
import { useMessages } from "@/store/messages";
import { formatMs } from "@/utils/formatMs";
import { AudioWaveform } from "./AudioWaveform";
import { IconAndTexts } from "./cards";
import { type BubbleContext, Frame, inkOf } from "./Frame";
import { useAudio } from "./useAudio";
import { secondsOf } from "./voiceNoteLength";

/**
 * In the order in which taps go through them. The first one equals the rate that a bubble starts
 * with.
 */
const PLAYBACK_RATES: readonly number[] = [1, 1.5, 2, 0.5];

export function AudioBubble({ context }: { context: BubbleContext }) {
  const { t, m, me } = context;
  const { t: translate } = useTranslation();
  const ink = inkOf(context);
  // Read from the marker in the body, so the length is known before the file is there:
  // "[audio:65s]" gives 65, and a body without a marker 0.
  const durationS = secondsOf(m);
  // isPlaying is true from the tap on, even while the file is still being fetched, so a second tap
  // then cancels the start. Seeking does nothing until a player exists.
  const { isPlaying, isFetching, posMs, play, stop, seek, setRate } = useAudio(m.mediaUri);
  const [rate, keepRate] = useState(1);
  const changeRate = () => {
    // From 0.5, at index 3, the place is 4, and 4 % 4 leads back to 1. A rate that isn't in the
    // list would give place 0 and so 1 as well.
    const place = PLAYBACK_RATES.indexOf(rate) + 1;
    const next = PLAYBACK_RATES[place % PLAYBACK_RATES.length] ?? 1;
    keepRate(next);
    // Reaches only a player that exists. The kept rate is what the next start is given.
    setRate(next);
  };
  return (
    <Frame context={context}>
      <View style={styles.note}>
        <MessageButton
          aria-label={translate(isPlaying ? "player.stop" : "player.play")}
          onPress={() => (isPlaying ? stop() : void play(rate))}
          style={[styles.play, { backgroundColor: `${ink}22` }]}
        >
          {isFetching ? (
            <ActivityIndicator color={ink} />
          ) : (
            <Icon name={isPlaying ? "Pause" : "Play"} size={18} color={ink} />
          )}
        </MessageButton>
        <View style={styles.middle}>
          <AudioWaveform
            t={t}
            durMs={durationS * 1000}
            posMs={posMs}
            width={148}
            maxBarHeight={24}
            isMe={me}
            onSeek={seek}
          />
          <AppText t={t} kind="mono" color={ink} style={styles.time}>
            {formatMs(isPlaying ? posMs : durationS * 1000)}
          </AppText>
        </View>
        <MessageButton
          aria-label={translate("player.speed", { rate })}
          onPress={changeRate}
          style={styles.rate}
        >
          <AppText t={t} kind="mono" color={ink} style={styles.time}>
            {`${rate}×`}
          </AppText>
          <Icon name="Mic" size={12} color={ink} />
        </MessageButton>
      </View>
    </Frame>
  );
}

interface ViewOnceAudioBubbleProps {
  context: BubbleContext;
  durationS: number;
}

/** A received one is gone once it has been heard to its end. */
export function ViewOnceAudioBubble({ context, durationS }: ViewOnceAudioBubbleProps) {
  const { m, me, t } = context;
  const { t: translate } = useTranslation();
  const { id, chatId, mediaUri } = m;
  // Kept beside the store, so that the bubble is spent at once, without waiting for the deletion.
  const [isHeard, setHeard] = useState(false);
  // Runs only when the player reports the end. Leaving the screen, unplugging the headphones or
  // the start of another note stops playback without it, and the note can be played again.
  const { isPlaying, play } = useAudio(mediaUri, () => {
    setHeard(true);
    // A failed deletion is swallowed here. The bubble still refuses another start for as long as
    // it stays mounted.
    void useMessages
      .getState()
      .softDelete(chatId, id)
      .catch(() => {});
  });
  // The sender can't play it, and neither can anyone without an address. While it plays, a tap
  // does nothing, so this bubble has no way to stop it.
  const canPlay = !me && mediaUri && !isHeard && !isPlaying;
  const invitation = translate(me ? "player.onceInvitation" : "player.onceTap");
  // An unknown length of 0 is left out instead of being shown as "0s". With 7 seconds the hint
  // starts with "7s · ".
  const length = durationS > 0 ? `${durationS}s · ` : "";
  const hint = isHeard
    ? translate("player.onceHeard")
    : isPlaying
      ? translate("player.oncePlaying")
      : length + invitation;
  return (
    <Frame
      context={context}
      isDimmed={false}
      hasReactions={false}
      onPress={canPlay ? () => void play() : undefined}
      style={[styles.once, { borderColor: t.accent }, isHeard && styles.heard]}
    >
      <IconAndTexts
        context={context}
        icon="Mic"
        title={translate(me ? "player.onceSent" : "player.onceReceived")}
        hint={hint}
      />
    </Frame>
  );
}

/**
 * Both buttons of a note are at least 44 high, to be easy to hit, though the speed's text and icon
 * are much smaller.
 */
const styles = StyleSheet.create({
  note: { flexDirection: "row", alignItems: "center", gap: 10, padding: 10 },
  play: { width: 44, height: 44, borderRadius: 22, alignItems: "center", justifyContent: "center" },
  middle: { flexShrink: 1, gap: 2 },
  time: { fontSize: 11, lineHeight: 14 },
  rate: { minWidth: 36, minHeight: 44, alignItems: "center", justifyContent: "center", gap: 2 },
  once: { maxWidth: 240, borderWidth: 1 },
  heard: { opacity: 0.6 },
});
