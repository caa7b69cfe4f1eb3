/*
 * Draws the attachments of one message in a single frame: a picture or video on its own large,
 * several as square tiles, then sound and other files as rows, then the caption. The attachments
 * are split by type first, and each part is capped separately, so a long list costs little until
 * it is asked for. Presses are passed up to the caller, with the position among the visual ones
 * for a tile and the whole attachment for a file. The only state kept here is how many file rows
 * are drawn, while each row tracks its own opening.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { MediaImage } from "@/components/MediaImage";
import { MessageButton } from "@/components/MessageButton";
import i18n from "@/i18n";
import { FONTS, type ThemePalette } from "@/theme";
import type { MessageAttachment } from "@/types/message";
import { FormattedText } from "./FormattedText";
import { inkOf, shapeOf } from "./Frame";
import { plainLabel } from "./plainLabel";
import { useFileOpening } from "./useFileOpening";

/**
 * The last tile stands for the rest. Of 7 pictures four are drawn, and the fourth carries 7 - 4 as
 * "+3"; with exactly four the count is 0 and no veil is drawn.
 */
const MAX_TILES = 4;
/** More are drawn when somebody asks for them: a peer can name thousands. */
const FILES_AT_ONCE = 20;
/**
 * Two fit in a row: 108 + 3 + 108, with a padding of 2 on either side, makes 223, just under the
 * grid's `maxWidth` of 224. A tile one point larger would wrap into a single column.
 */
const TILE = 108;
const GAP = 3;
/**
 * For a message with one picture or video, which is not laid out as a tile.
 */
const PICTURE = { width: 220, height: 180 };

/**
 * Also fixes what the index given to `onImagePress` counts, so whoever resolves that index has to
 * filter in the same way.
 */
export const isVisual = ({ type }: MessageAttachment): boolean =>
  type === "image" || type === "video";

interface AttachmentGridProps {
  t: ThemePalette;
  attachments: readonly MessageAttachment[];
  isMe: boolean;
  /** The index counts pictures and videos only. */
  onImagePress: (uri: string, index: number) => void;
  /** Completes when the file is open. */
  onFilePress: (attachment: MessageAttachment) => Promise<void>;
  /**
   * Drawn as plain text. An empty caption leaves no space, like a missing one.
   */
  caption?: string;
}

/** Everything that came with one message: pictures as tiles, files as rows, the text last. */
export function AttachmentGrid(props: AttachmentGridProps) {
  const { t, attachments, isMe, onImagePress, onFilePress, caption } = props;
  const { t: translate } = useTranslation();
  const visual = attachments.filter(isVisual);
  // Keeps the original place of each file among the files; a type that neither filter names is not
  // drawn.
  const files = attachments.filter(({ type }) => type === "file" || type === "audio");
  const ink = inkOf({ t, me: isMe });
  const isSingle = visual.length === 1;
  // Grows by 20 with each press. With 45 files the button reads "+25", then "+5", and at 60 it is
  // gone, since slicing past the end is harmless.
  const [drawn, setDrawn] = useState(FILES_AT_ONCE);
  return (
    <View style={[styles.grid, shapeOf({ t, me: isMe })]}>
      {visual.length > 0 ? (
        <View style={!isSingle && styles.tiles}>
          {visual.slice(0, MAX_TILES).map((attachment, index) => (
            <Tile
              // biome-ignore lint/suspicious/noArrayIndexKey: what came with a message keeps its order
              key={`${index}-${attachment.uri}`}
              t={t}
              attachment={attachment}
              label={translate("chat.imageNumber", { number: index + 1 })}
              isSingle={isSingle}
              hidden={index === MAX_TILES - 1 ? visual.length - MAX_TILES : 0}
              onPress={() => onImagePress(attachment.uri, index)}
            />
          ))}
        </View>
      ) : null}
      {files.slice(0, drawn).map((attachment, index) => (
        <FileRow
          // biome-ignore lint/suspicious/noArrayIndexKey: what came with a message keeps its order
          key={`${index}-${attachment.uri}`}
          attachment={attachment}
          t={t}
          ink={ink}
          onPress={() => onFilePress(attachment)}
        />
      ))}
      {files.length > drawn ? (
        <MessageButton
          onPress={() => setDrawn(drawn + FILES_AT_ONCE)}
          style={({ pressed }) => [styles.file, pressed && styles.filePressed]}
        >
          <AppText t={t} kind="strong" color={ink}>
            {`+${files.length - drawn}`}
          </AppText>
        </MessageButton>
      ) : null}
      {caption ? (
        <FormattedText
          t={t}
          body={caption}
          isPlain
          onAccent={isMe}
          style={[styles.caption, { color: ink }]}
        />
      ) : null}
    </View>
  );
}

interface TileProps {
  t: ThemePalette;
  attachment: MessageAttachment;
  label: string;
  /**
   * Chooses the large size and drops the tile style, whose fixed square would cut the picture off.
   */
  isSingle: boolean;
  /** How many more there are than tiles. */
  hidden: number;
  onPress: () => void;
}

/**
 * A video gets a play icon on a plain ground, so no frame of it is loaded for the tile. The veil
 * covers either kind, and its white on black does not follow the theme because it lies over a
 * picture.
 */
function Tile({ t, attachment, label, isSingle, hidden, onPress }: TileProps) {
  return (
    <MessageButton
      aria-label={label}
      onPress={onPress}
      style={({ pressed }) => [!isSingle && styles.tile, pressed && styles.pressed]}
    >
      {attachment.type === "video" ? (
        <View
          style={[
            isSingle ? PICTURE : styles.tile,
            styles.centred,
            { backgroundColor: t.surface3 },
          ]}
        >
          <Icon name="Play" size={isSingle ? 40 : 28} color={t.accent} />
        </View>
      ) : (
        <MediaImage
          isInButton
          uri={attachment.uri}
          accent={t.accent}
          style={[isSingle ? PICTURE : styles.tile, { backgroundColor: t.surface2 }]}
        />
      )}
      {hidden > 0 ? (
        <View style={[StyleSheet.absoluteFill, styles.centred, styles.veil]}>
          <AppText t={t} kind="strong" color="#FFFFFF" style={styles.hidden}>
            {`+${hidden}`}
          </AppText>
        </View>
      ) : null}
    </MessageButton>
  );
}

interface FileRowProps {
  t: ThemePalette;
  /**
   * Has to be a hex colour of six digits: the extension is drawn with "99" appended as its alpha,
   * 153 of 255 or 60 percent.
   */
  ink: string;
  attachment: MessageAttachment;
  onPress: () => Promise<void>;
}

/**
 * While the file is being opened, a spinner takes the place of the icon and the row is marked busy
 * for screen readers.
 */
function FileRow({ t, ink, attachment, onPress }: FileRowProps) {
  const [isOpening, open] = useFileOpening(onPress);
  const isAudio = attachment.type === "audio";
  const name = nameOf(attachment);
  // Takes what follows the last dot: "report.final.pdf" gives "PDF". A name without a dot, or
  // ending in one, gives an empty string, and the second line is left out.
  const extension = name.includes(".") ? name.slice(name.lastIndexOf(".") + 1).toUpperCase() : "";
  return (
    <MessageButton
      aria-label={name}
      aria-busy={isOpening}
      onPress={open}
      style={({ pressed }) => [styles.file, pressed && styles.filePressed]}
    >
      {isOpening ? (
        <ActivityIndicator size={18} color={ink} />
      ) : (
        <Icon name={isAudio ? "Mic" : "PaperClip"} size={18} color={ink} />
      )}
      <View style={styles.shrink}>
        <AppText t={t} kind="secondary" color={ink} numberOfLines={1}>
          {name}
        </AppText>
        {extension ? (
          <AppText t={t} kind="caption" color={`${ink}99`} numberOfLines={1}>
            {extension}
          </AppText>
        ) : null}
      </View>
    </MessageButton>
  );
}

/**
 * `||` and not `??`, so that a label that comes out empty also falls back to the translated word.
 * It uses the i18n instance directly because a plain function cannot call a hook.
 */
export const nameOf = ({ fileName, type }: MessageAttachment): string =>
  plainLabel(fileName) || i18n.t(type === "audio" ? "attachSheet.sound" : "attachSheet.file");

/**
 * `overflow: "hidden"` on the grid and the tile clips pictures to the rounded corners. `shrink`
 * lets a long file name be cut to its one line beside the icon.
 */
const styles = StyleSheet.create({
  grid: { maxWidth: 224, overflow: "hidden" },
  tiles: { flexDirection: "row", flexWrap: "wrap", gap: GAP, padding: 2 },
  tile: { width: TILE, height: TILE, borderRadius: 6, overflow: "hidden" },
  centred: { alignItems: "center", justifyContent: "center" },
  pressed: { opacity: 0.85 },
  veil: { backgroundColor: "rgba(0,0,0,0.55)" },
  hidden: { fontSize: 22, lineHeight: 28 },
  file: { flexDirection: "row", alignItems: "center", gap: 10, minHeight: 48, padding: 10 },
  filePressed: { opacity: 0.75 },
  shrink: { flexShrink: 1 },
  caption: {
    fontFamily: FONTS.regular,
    fontSize: 14,
    lineHeight: 19,
    paddingHorizontal: 12,
    paddingVertical: 8,
  },
});
