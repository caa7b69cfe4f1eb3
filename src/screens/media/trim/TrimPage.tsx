/*
 * Lets the user cut a video down to a part no longer than a given limit. While a request waits in
 * the trim store, a modal shows the page, which reads the film's length, holds the chosen part and
 * answers through the request's `finish`, with a new file or with null. The preview plays the part
 * and reports each change upwards, so the part lives in one place, the page. When a handle is
 * released, the start may still be moved to a place where a film can begin, and saving waits for
 * that.
 */
import { useVideoPlayer, VideoView } from "expo-video";
import { type ComponentProps, useEffect, useEffectEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { GhostButton } from "@/components/GhostButton";
import { IconButton } from "@/components/IconButton";
import { Modal } from "@/components/Modal";
import { PrimaryButton } from "@/components/PrimaryButton";
import { useIsSeen } from "@/components/shown";
import { themedAlert } from "@/components/themedAlert";
import { useViewUri } from "@/components/useViewUri";
import { useWhenUnplugged } from "@/components/useWhenUnplugged";
import { MAX_FILE_BYTES } from "@/crypto/media/sealedFiles";
import i18n from "@/i18n";
import { type Beginnings, beginningsAround, cutVideo, videoDurationS } from "@/platform/videoTrim";
import { VAULT_DARK } from "@/theme";
import { messageOf } from "@/utils/messageOf";
import { confirm, confirmCancel } from "../confirm";
import { firstPart, type Handle, type Part, startWhereFilmBegins, timeText } from "./part";
import { RangeBar } from "./RangeBar";
import { type TrimRequest, useTrimming } from "./trimVideo";

const t = VAULT_DARK; // a dark page in both palettes

/** Shows the trim page while a video waits for it. The app has exactly one. */
export function TrimHost() {
  // The uri is also the page's key below, so a request for another video starts with fresh state
  // and not with the part chosen before.
  const request = useTrimming((s) => s.request);
  return (
    <Modal
      statusBarTranslucent
      visible={request !== null}
      animationType="slide"
      onRequestClose={() => {
        // The back key asks first, as the cancel button does. By then the request may be gone, as
        // the modal is still sliding out.
        if (request) confirmCancel(() => request.finish(null));
      }}
    >
      {request ? <TrimPage key={request.uri} request={request} /> : null}
    </Modal>
  );
}

/**
 * Serves both a film whose length can't be read and a cut that fails for another reason than size.
 * It runs outside rendering, hence `i18n.t` and not the hook.
 */
const tellUnreadable = (): void =>
  themedAlert(i18n.t("common.error"), i18n.t("trim.unreadable"), [
    { text: i18n.t("common.close") },
  ]);

/** The page stays: a shorter part may do. */
const tellTooLarge = (): void =>
  themedAlert(i18n.t("failures.fileTooLarge", { name: i18n.t("attachSheet.video") }));

/**
 * Goes through three states: a spinner until the length is known, then choosing, then cutting
 * under an overlay. Each way out ends in `finish`, which also clears the request and so takes the
 * page away.
 */
function TrimPage({ request }: { request: TrimRequest }) {
  const { uri, maxS, finish } = request;
  const { t: translate } = useTranslation();
  const { top, bottom } = useSafeAreaInsets();
  // Null until the length is read. Till then there is no preview and nothing can be saved.
  const [durationS, setDurationS] = useState<number | null>(null);
  // A placeholder that is never previewed: `firstPart` replaces it together with the length.
  const [part, setPart] = useState<Part>({ startS: 0, endS: 0 });
  /** A finger has left the part, whose film may have to begin elsewhere. */
  const [isSettling, setSettling] = useState(false);
  // Set while a cut runs. It pauses the preview, disables saving, shows the overlay, and is the
  // handle by which the cut is stopped.
  const [cutting, setCutting] = useState<AbortController | null>(null);
  const source = useViewUri(uri);
  const isSeen = useIsSeen(); // headphones could start a player that waits behind the lock
  useEffect(() => {
    // Turned off by the cleanup, so that an answer that comes after the page has closed neither
    // sets state nor shows an alert.
    let isWanted = true;
    videoDurationS(uri).then(
      (found) => {
        if (!isWanted) return;
        setDurationS(found);
        // From the beginning, as far as the limit allows: with a limit of 90, a film of 200 s
        // gives 0 to 90, and one of 40 s gives 0 to 40.
        setPart(firstPart(found, maxS));
      },
      () => {
        if (!isWanted) return;
        tellUnreadable();
        // Without a length no part can be chosen, so the request ends here.
        finish(null);
      },
    );
    return () => {
      isWanted = false;
    };
  }, [uri, maxS, finish]);

  // The cleanup also runs when a failed cut sets the state back to null. That cut is over by then,
  // so aborting it changes nothing.
  useEffect(() => () => cutting?.abort(), [cutting]); // the back key closes the page as well

  // Cuts the part as it is when the user confirms. The page stays open after a failure, and closes
  // after a success or a stop.
  const save = async () => {
    const closing = new AbortController();
    setCutting(closing);
    try {
      finish(await cutVideo(uri, part, closing.signal, MAX_FILE_BYTES));
    } catch (error) {
      // The request may have been ended already, by the back key for instance. A second `finish`
      // does no harm: a promise settles once, and the store is cleared only while it still holds
      // this request.
      if (closing.signal.aborted) return finish(null);
      // Takes the overlay away before the alert, and leaves the part as it was for another try.
      setCutting(null);
      if (messageOf(error) === "file_too_large") tellTooLarge();
      else tellUnreadable();
    }
  };

  return (
    <View style={[styles.page, { backgroundColor: t.bg, paddingTop: top, paddingBottom: bottom }]}>
      {durationS !== null && source && isSeen ? (
        <Preview
          uri={uri}
          source={source}
          part={part}
          durationS={durationS}
          maxS={maxS}
          isPaused={cutting !== null}
          isSettling={isSettling}
          onRelease={() => setSettling(true)}
          onChange={(next) => {
            // Any change ends the settling, whether it comes from the settling itself or from a
            // new drag. In the second case the next release starts it again.
            setPart(next);
            setSettling(false);
          }}
        />
      ) : (
        <ActivityIndicator color={t.accent} style={styles.grow} />
      )}
      <View style={styles.buttons}>
        <GhostButton
          t={t}
          label={translate("common.cancel")}
          onPress={() => confirmCancel(() => finish(null))}
          style={styles.grow}
        />
        <PrimaryButton
          t={t}
          label={translate("common.save")}
          disabled={durationS === null || isSettling || cutting !== null}
          onPress={() => confirm("trim.saveTitle", "trim.saveQuestion", () => void save())}
          style={styles.grow}
        />
      </View>
      {cutting ? <Cutting onCancel={() => cutting.abort()} /> : null}
    </View>
  );
}

/**
 * Covers the whole page, buttons included. The cut goes on while the question is open; if it ends
 * first, a late yes aborts a controller that nothing waits for any more.
 */
function Cutting({ onCancel }: { onCancel: () => void }) {
  const { t: translate } = useTranslation();
  const ask = () => confirm("trim.warning", "trim.stopQuestion", onCancel);
  return (
    <View role="status" style={styles.cutting}>
      <ActivityIndicator color={t.accent} size="large" />
      <AppText t={t}>{translate("trim.trimming")}</AppText>
      <GhostButton
        t={t}
        label={translate("common.cancel")}
        full={false}
        onPress={ask}
        style={styles.centred}
      />
    </View>
  );
}

type Player = NonNullable<ComponentProps<typeof VideoView>["player"]>; // the package types the two platforms apart

/**
 * The preview keeps no copy of the part. It gets it from the page and asks for changes through
 * `onChange`.
 */
interface PreviewProps {
  uri: string;
  source: string;
  part: Part;
  durationS: number;
  maxS: number;
  isPaused: boolean;
  /** From `onRelease` to the next `onChange`. */
  isSettling: boolean;
  onRelease: () => void;
  onChange: (part: Part) => void;
}

/** Plays the chosen part, and shows where its end is while that is drawn. */
function Preview({
  uri,
  source,
  part,
  durationS,
  maxS,
  isPaused,
  isSettling,
  ...on
}: PreviewProps) {
  const { t: translate } = useTranslation();
  const player = useVideoPlayer(source, (made) => {
    // In seconds. Playback can run past the end of the part by about this much before `follow`
    // stops it.
    made.timeUpdateEventInterval = 0.1;
  }) as Player;
  useWhenUnplugged(() => player.pause());
  // Follows the player's own events, not the button, so the icon is also right when the part's
  // end, a drag or a cut pauses the film.
  const [isPlaying, setPlaying] = useState(false);
  const [positionS, setPositionS] = useState(0);
  // An effect event sees the latest part, so the listeners needn't be added anew whenever a handle
  // moves.
  const follow = useEffectEvent(({ currentTime }: { currentTime: number }) => {
    setPositionS(currentTime);
    // Seeking to the end while paused may report a time at or past it as well. Only a playing film
    // has to be stopped.
    if (player.playing && currentTime >= part.endS) player.pause();
  });

  useEffect(() => {
    const position = player.addListener("timeUpdate", (event) => follow(event));
    const playing = player.addListener("playingChange", (event) => setPlaying(event.isPlaying));
    return () => {
      position.remove();
      playing.remove();
    };
  }, [player]);
  // Pauses when a cut begins. Nothing resumes it after a failed cut; the user presses play again.
  useEffect(() => {
    if (isPaused) player.pause();
  }, [player, isPaused]);

  const seek = (seconds: number) => {
    player.currentTime = seconds;
    // Moves the mark on the bar at once, without waiting for the player's next update.
    setPositionS(seconds);
  };
  const change = (next: Part, moved: Handle) => {
    player.pause();
    on.onChange(next);
    // Shows the picture at the end that was drawn, even if the other one was taken along.
    seek(moved === "start" ? next.startS : next.endS);
  };
  const settle = useEffectEvent((beginnings: Beginnings) => {
    const next = startWhereFilmBegins(part, beginnings, { durationS, maxS });
    // The same object comes back when the start may stay. It is still reported, because `onChange`
    // is what ends the settling and lets the user save again.
    if (next === part) on.onChange(part);
    else change(next, "start");
  });
  useEffect(() => {
    if (!isSettling) return;
    let isWanted = true;
    // When the lookup fails, two nulls leave the part as it is. Without this catch the settling
    // would never end, and saving would stay disabled.
    void beginningsAround(uri, part.startS)
      .catch(() => ({ beforeS: null, nextS: null })) // cutting it will tell
      .then((beginnings) => isWanted && settle(beginnings));
    // A part that changes during the lookup makes its answer stale, so the answer is dropped.
    return () => {
      isWanted = false;
    };
  }, [uri, part, isSettling]);
  const play = () => {
    if (isPlaying) return player.pause();
    // Goes on from the current position inside the part, else from its start. For a part from 10
    // to 70, a position of 40 plays on, while 5 and 69.95 go back to 10. The margin keeps a film
    // that stands just before the end from stopping at once.
    if (positionS < part.startS || positionS >= part.endS - 0.1) seek(part.startS);
    player.play();
  };

  return (
    <>
      <VideoView player={player} nativeControls={false} contentFit="contain" style={styles.film} />
      <View style={styles.times}>
        <AppText t={t} kind="mono">
          {timeText(part.startS)}
        </AppText>
        <IconButton
          t={t}
          icon={isPlaying ? "Pause" : "Play"}
          label={translate(isPlaying ? "player.pause" : "player.play")}
          onPress={play}
        />
        <AppText t={t} kind="mono">
          {timeText(part.endS)}
        </AppText>
      </View>
      <RangeBar
        t={t}
        part={part}
        durationS={durationS}
        maxS={maxS}
        positionS={positionS}
        onChange={change}
        onRelease={on.onRelease}
      />
    </>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, gap: 12 },
  grow: { flex: 1 },
  /** Browsers would make it as high as the film. */
  film: { flex: 1, minHeight: 0 },
  times: {
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "space-between",
    paddingHorizontal: 16,
  },
  buttons: { flexDirection: "row", gap: 12, padding: 16 },
  cutting: {
    ...StyleSheet.absoluteFill,
    alignItems: "center",
    justifyContent: "center",
    gap: 20,
    backgroundColor: "rgba(0,0,0,0.8)",
  },
  centred: { alignSelf: "center" },
});
