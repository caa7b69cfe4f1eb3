/*
 * Draws the messages that are neither plain text nor media: deleted ones, places, calls, contacts,
 * view-once media and old GIFs. Most are put in a Frame, which adds the press handling, the time
 * and the send state. A deleted message and a call draw their own row with their own time, and so
 * have no long press. Colours on a bubble come from the message's palette, while what lies
 * directly on the chat's background uses the ground palette.
 */
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Linking, StyleSheet, View } from "react-native";
import Svg, { Line, LinearGradient, Path, Rect, Stop } from "react-native-svg";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { MessageButton } from "@/components/MessageButton";
import { alertAfterWait } from "@/components/themedAlert";
import { MAP_SEARCH_URL } from "@/config";
import { callKey, isUnanswered } from "@/notifications/callKey";
import { copySensitiveText } from "@/platform/clipboard/copying";
import { addById } from "@/screens/contacts/adding";
import { rememberShownData } from "@/store/shownData";
import type { ThemePalette } from "@/theme";
import { timeOfDay } from "./dayLabel";
import { type BubbleContext, Frame, inkOf } from "./Frame";
import type { BubbleKind } from "./kind";
import { isSimulated } from "./locationText";

/**
 * Picks the one member of the BubbleKind union with this kind, so a card's props follow the union
 * when its fields change.
 */
type Of<Kind extends BubbleKind["kind"]> = Extract<BubbleKind, { kind: Kind }>;

/**
 * Uses both palettes: t for the box, which has a background, and ground for the time, which stands
 * on the chat itself. The testID is the one that Frame sets, so that tests find this message like
 * the others.
 */
export function DeletedBubble({ context: { t, ground, m, me } }: { context: BubbleContext }) {
  const { t: translate } = useTranslation();
  return (
    <View testID="message" style={[styles.column, me && styles.own]}>
      <View style={[styles.deleted, { backgroundColor: t.surface2, borderRadius: t.radius }]}>
        <Icon name="Trash" size={14} color={t.textFaint} />
        <AppText t={t} kind="secondary" color={t.textFaint} style={styles.italic}>
          {translate("chat.deletedMessage")}
        </AppText>
      </View>
      <AppText t={ground} kind="caption" color={ground.textDim} style={styles.time}>
        {timeOfDay(m.createdAt)}
      </AppText>
    </View>
  );
}

interface LocationBubbleProps {
  context: BubbleContext;
  place: Of<"location">["place"];
}

/** The map is a drawing: nothing is fetched before somebody taps it. */
export function LocationBubble({ context, place }: LocationBubbleProps) {
  const { t } = context;
  const { t: translate } = useTranslation();
  const ink = inkOf(context);
  const { latitude, longitude, address, precision, duration } = place;
  // A simulated place gets no map link, and four lines for its address instead of two, so that the
  // remark at its end isn't cut off.
  const isReal = !isSimulated(place);
  // Number.isFinite and not a test for truth, because 0 is a valid coordinate on the equator or
  // the prime meridian. It also turns away NaN and missing values, which would otherwise end up in
  // the address.
  const hasPlace = isReal && Number.isFinite(latitude) && Number.isFinite(longitude);
  // Leaves the app with the coordinates in the query, as in query=10.5,20.25. It runs on a tap
  // only, and a device that can't open the address is ignored silently.
  const open = () =>
    void Linking.openURL(`${MAP_SEARCH_URL}?api=1&query=${latitude},${longitude}`).catch(() => {});
  return (
    <Frame context={context} onPress={hasPlace ? open : undefined} style={styles.location}>
      <MapDrawing t={t} />
      <View style={styles.locationTexts}>
        {/* One that is none says so at its end. */}
        <AppText t={t} kind="strong" color={ink} numberOfLines={isReal ? 2 : 4}>
          {address}
        </AppText>
        <AppText t={t} kind="caption" color={ink}>
          {`📍 ${translate("chat.locationShared")} ${precision} · ${duration}`}
        </AppText>
        {isReal ? (
          <View style={styles.line}>
            <Icon name="Globe" size={13} color={ink} />
            <AppText t={t} kind="label" color={ink} style={styles.small}>
              {translate("chat.openMaps")}
            </AppText>
          </View>
        ) : null}
      </View>
    </Frame>
  );
}

/**
 * The roads in MapDrawing are drawn with fixed coordinates for this size, so a change here needs
 * new paths as well. The grid and the bubble's width follow by themselves.
 */
const MAP = { width: 250, height: 120, step: 28 };

/**
 * Built from shapes alone and the same for every place: it takes no coordinates, so the pin is
 * always in the middle.
 */
function MapDrawing({ t }: { t: ThemePalette }) {
  const { width, height, step } = MAP;
  const [from, to] = t.dark ? ["#16302a", "#0d1b22"] : ["#dcebdc", "#c9dbe6"];
  // The last two digits are the opacity, so the lines tint the gradient below instead of covering
  // it.
  const grid = t.dark ? "#ffffff14" : "#0000000f";
  const road = t.dark ? "#ffffff2e" : "#ffffffcc";
  // Positions from 0 in steps of 28 that stay below the length. A width of 250 gives ceil(8.93) =
  // 9 lines, at 0 to 224; a height of 120 gives 5, at 0 to 112.
  const lines = (length: number) =>
    Array.from({ length: Math.ceil(length / step) }, (_, i) => i * step);
  return (
    <View style={{ width, height }}>
      <Svg aria-hidden width={width} height={height}>
        <LinearGradient id="map" x1="0" y1="0" x2="1" y2="1">
          <Stop offset={0} stopColor={from} />
          <Stop offset={1} stopColor={to} />
        </LinearGradient>
        <Rect width={width} height={height} fill="url(#map)" />
        {lines(width).map((x) => (
          <Line key={`x${x}`} x1={x} y1={0} x2={x} y2={height} stroke={grid} />
        ))}
        {lines(height).map((y) => (
          <Line key={`y${y}`} x1={0} y1={y} x2={width} y2={y} stroke={grid} />
        ))}
        <Path d="M-10 86C60 60 150 110 260 70" stroke={road} strokeWidth={10} fill="none" />
        <Path d="M70 -10C90 50 60 90 110 130" stroke={road} strokeWidth={8} fill="none" />
        <Path d="M160 -10 210 130" stroke={road} strokeWidth={3} fill="none" />
      </Svg>
      <View style={styles.pinPlace}>
        <View style={[styles.pin, { backgroundColor: t.accent }]}>
          <Icon name="Shield" size={18} color={t.accentInk} />
        </View>
      </View>
    </View>
  );
}

/**
 * A centred line for both sides of the chat, with a border but no fill. That is why ground is
 * taken as t here: the text lies on the chat's background.
 */
export function CallLine({ context, call }: { context: BubbleContext; call: Of<"call"> }) {
  const { ground: t, m, me } = context;
  const { t: translate } = useTranslation();
  const { media, duration } = call;
  // An unanswered call is a warning just for the one who was called. The caller sees the same call
  // in the usual colours, and callKey is told the side too, to choose the words.
  const isMissed = isUnanswered(call) && !me;
  const ink = isMissed ? t.warn : me ? t.textDim : t.accent;
  // Left out for an unanswered call and for "0s", so neither shows an empty length. An answered
  // call of "75s" gets " · 75s" behind its text.
  const length = !isUnanswered(call) && duration !== "0s" ? ` · ${duration}` : "";
  return (
    <View testID="message" style={[styles.pill, { borderColor: isMissed ? t.warn : t.border }]}>
      <Icon name={media === "video" ? "Video" : "Phone"} size={14} color={ink} />
      <AppText t={t} kind="secondary" color={isMissed ? t.warn : t.text} style={styles.shrink}>
        {translate(callKey(call, me)) + length}
      </AppText>
      <AppText t={t} kind="caption">
        {timeOfDay(m.createdAt)}
      </AppText>
    </View>
  );
}

/**
 * Keeps the first ten and the last six characters. An id of 64 becomes 17 characters long, while
 * one of 20 or fewer stays whole. It is for display alone: add() works with the full id.
 */
const shortId = (id: string): string =>
  id.length > 20 ? `${id.slice(0, 10)}…${id.slice(-6)}` : id;

/**
 * Shows a contact that was sent, with a button to add it. Nothing is added before the tap.
 */
export function ContactCard({ context, card }: { context: BubbleContext; card: Of<"contact"> }) {
  const { t } = context;
  const { t: translate } = useTranslation();
  const ink = inkOf(context);
  const { name, id } = card;
  // Disables the button and shows the spinner, so a second tap can't start another request while
  // the first one runs.
  const [isAdding, setAdding] = useState(false);
  const add = async () => {
    setAdding(true);
    // Made before the request and asked after it: the user may have left the chat by then, and the
    // answer decides whether the id may still be put on the clipboard.
    const isStillShown = rememberShownData();
    // Also made before the wait, and used for both outcomes.
    const tell = alertAfterWait();
    try {
      // A failure has to arrive as a rejection to get to the catch below; a plain return counts as
      // added.
      await addById(id, "");
      tell(translate("chat.contactAdded"), name);
    } catch {
      // Gives the user the id to try again by hand. A failing copy is swallowed here, so that the
      // message and setAdding(false) still follow.
      if (isStillShown()) await copySensitiveText(id).catch(() => {});
      tell(translate("chat.contactAddFailed"), translate("chat.idCopied"));
    }
    // Reached after success and failure alike, since the catch above doesn't throw on. Without it
    // the button would stay disabled.
    setAdding(false);
  };
  return (
    <Frame context={context} style={[styles.card, { borderColor: t.accent }]}>
      <View style={styles.person}>
        <View style={[styles.disc, { backgroundColor: t.surface3 }]}>
          <Icon name="Users" size={20} color={t.accent} />
        </View>
        <View style={styles.grow}>
          <AppText t={t} kind="strong" color={ink} numberOfLines={1}>
            {name}
          </AppText>
          <AppText t={t} kind="mono" color={ink} numberOfLines={1} style={styles.id}>
            {shortId(id)}
          </AppText>
        </View>
      </View>
      <MessageButton
        aria-label={translate("chat.addContact")}
        aria-busy={isAdding}
        disabled={isAdding}
        onPress={() => void add()}
        style={[styles.action, { borderTopColor: t.border }]}
      >
        {isAdding ? (
          <ActivityIndicator color={ink} />
        ) : (
          <AppText t={t} kind="label" color={ink} style={styles.centred}>
            {translate("chat.addContact")}
          </AppText>
        )}
      </MessageButton>
    </Frame>
  );
}

interface ViewOnceCardProps {
  context: BubbleContext;
  /**
   * Gets the media and the message's id, so that the caller can tell which message was opened.
   */
  onViewOnce?: (mediaUri: string, messageId: string) => void;
}

/**
 * Never shows the media itself, just a card that says whether it can still be seen. It isn't
 * dimmed while it is being sent, unlike most bubbles.
 */
export function ViewOnceCard({ context, onViewOnce }: ViewOnceCardProps) {
  const { t, m, me } = context;
  const { t: translate } = useTranslation();
  const { mediaUri, id } = m;
  // For a received message, the mediaUri tells the state: present means it can be tapped, missing
  // means it has been seen. An own message gets the same label in both cases.
  const hint = me ? "chat.viewOnceSentLabel" : mediaUri ? "chat.viewOnceTap" : "chat.viewOnceSeen";
  // Needs both the media and a handler. Without one of them Frame gets no onPress, and so the card
  // isn't announced as a button.
  const canOpen = mediaUri && onViewOnce;
  return (
    <Frame
      context={context}
      isDimmed={false}
      hasReactions={false}
      onPress={canOpen ? () => onViewOnce(mediaUri, id) : undefined}
      style={[styles.notice, { borderColor: t.accent }]}
    >
      <IconAndTexts
        context={context}
        icon="EyeOff"
        title={translate(me ? "chat.viewOnceSent" : "chat.viewOnceReceived")}
        hint={translate(hint)}
      />
    </Frame>
  );
}

interface IconAndTextsProps {
  context: BubbleContext;
  icon: IconName;
  title: string;
  /**
   * Left out or empty, it draws no second line.
   */
  hint?: string;
  /**
   * For notices that stand in for content, such as the one for an old GIF.
   */
  isItalic?: boolean;
  /**
   * Placed under the hint, in the same column as the texts.
   */
  children?: ReactNode;
}

/** An icon beside one or two lines. */
export function IconAndTexts(props: IconAndTextsProps) {
  // The colour comes from inkOf, so this belongs inside a bubble that has the colours of shapeOf.
  const { context, icon, title, hint, isItalic = false, children } = props;
  const { t } = context;
  const ink = inkOf(context);
  return (
    <View style={styles.person}>
      <Icon name={icon} size={20} color={ink} />
      <View style={styles.shrink}>
        <AppText
          t={t}
          kind="secondary"
          color={ink}
          numberOfLines={2}
          style={isItalic && styles.italic}
        >
          {title}
        </AppText>
        {hint ? (
          <AppText t={t} kind="label" color={ink} style={styles.small}>
            {hint}
          </AppText>
        ) : null}
        {children}
      </View>
    </View>
  );
}

/** Of an earlier version. The address that it names is neither shown nor fetched. */
export function OldGif({ context }: { context: BubbleContext }) {
  // The context is all that this component receives, so it has no address that it could show or
  // load by mistake.
  const { t: translate } = useTranslation();
  return (
    <Frame context={context} style={[styles.notice, { borderColor: context.t.border }]}>
      <IconAndTexts context={context} icon="Globe" title={translate("chat.oldGif")} isItalic />
    </Frame>
  );
}

/**
 * The column and own styles repeat those of Frame for the deleted message, which doesn't use it; a
 * change to one belongs in the other too. The location takes its width from MAP, so that the
 * drawing and its bubble stay equally wide.
 */
const styles = StyleSheet.create({
  column: { alignItems: "flex-start", gap: 3 },
  own: { alignItems: "flex-end" },
  deleted: {
    flexDirection: "row",
    alignItems: "center",
    gap: 8,
    paddingHorizontal: 12,
    paddingVertical: 8,
  },
  italic: { fontStyle: "italic", paddingRight: 2 }, // its last letter leans out of the line
  time: { fontSize: 11, paddingHorizontal: 4 },
  location: { width: MAP.width },
  locationTexts: { gap: 3, padding: 12 },
  line: { flexDirection: "row", alignItems: "center", gap: 6, marginTop: 4 },
  small: { fontSize: 10, lineHeight: 14, letterSpacing: 0.6 },
  pinPlace: {
    position: "absolute",
    top: 0,
    bottom: 0,
    left: 0,
    right: 0,
    alignItems: "center",
    justifyContent: "center",
  },
  pin: { width: 36, height: 36, borderRadius: 18, alignItems: "center", justifyContent: "center" },
  pill: {
    flexDirection: "row",
    alignSelf: "center",
    alignItems: "center",
    gap: 8,
    paddingHorizontal: 14,
    paddingVertical: 7,
    borderWidth: 1,
    borderRadius: 18,
  },
  card: { width: 240, borderWidth: 1 },
  person: { flexDirection: "row", alignItems: "center", gap: 12, padding: 12 },
  disc: { width: 40, height: 40, borderRadius: 20, alignItems: "center", justifyContent: "center" },
  grow: { flex: 1 },
  shrink: { flexShrink: 1 },
  id: { fontSize: 12, lineHeight: 16 },
  action: {
    minHeight: 44,
    alignItems: "center",
    justifyContent: "center",
    padding: 8,
    borderTopWidth: 1,
  },
  centred: { textAlign: "center" },
  notice: { maxWidth: 260, borderWidth: 1 },
});
