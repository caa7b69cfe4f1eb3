/*
 * Turns one message into the bubble that suits its content. The kind is worked out once from the
 * message, and the same result decides both whether media has to wait for a tap and which
 * component is drawn. What the bubbles share, such as palettes, side and send state, is gathered
 * into one context. Only the wish to load held-back media is kept as state.
 */
import { useState } from "react";
import type { ThemePalette } from "@/theme";
import type { Message } from "@/types/message";
import {
  CallLine,
  ContactCard,
  DeletedBubble,
  LocationBubble,
  OldGif,
  ViewOnceCard,
} from "./cards";
import type { BubbleContext } from "./Frame";
import { GroupInviteBubble, JoinRequestBubble } from "./groupCards";
import { type BubbleKind, bubbleKind, sendStateOf } from "./kind";
import {
  AttachmentsBubble,
  FileBubble,
  loadsItself,
  type OnImagePress,
  PictureBubble,
  UnaskedMedia,
} from "./pictures";
import { StickerBubble } from "./StickerBubble";
import { TextBubble } from "./TextBubble";
import { VideoBubble } from "./VideoBubble";
import { AudioBubble, ViewOnceAudioBubble } from "./voiceNotes";

export interface BubbleProps {
  t: ThemePalette;
  ground: ThemePalette;
  m: Message;
  /**
   * Goes into the send state, so the same message can look different when the connection changes.
   */
  online: boolean;
  quotedMsg?: Message;
  /** False while the author may not learn that the message is being read. */
  mayFetch: boolean;
  onQuotePress: (quoted: Message) => void;
  onLongPress: (message: Message) => void;
  onViewOnce?: (mediaUri: string, messageId: string) => void;
  onImagePress: OnImagePress;
}

/**
 * Tells which kinds would fetch something just by being drawn. A picture or video does; a set of
 * attachments is judged by its contents; the other kinds are not held back here.
 */
const isLoadedUnasked = (kind: BubbleKind): boolean =>
  kind.kind === "attachments"
    ? loadsItself(kind.attachments)
    : kind.kind === "image" || kind.kind === "video";

/** One message, in the form that fits what it carries. */
export function Bubble(props: BubbleProps) {
  const { t, ground, m, online, onLongPress } = props;
  // Belongs to this mounted bubble: one tap lifts the hold here alone, and a bubble mounted anew
  // asks again.
  const [isWanted, setWanted] = useState(false);
  const context: BubbleContext = {
    t,
    ground,
    m,
    me: m.direction === "out",
    sendState: sendStateOf(m, online),
    // Binds the message, so the bubbles can call it without arguments.
    onLongPress: () => onLongPress(m),
  };
  const kind = bubbleKind(m);
  // The placeholder needs all three: fetching not allowed, no tap yet, and a kind that loads by
  // itself.
  if (!props.mayFetch && !isWanted && isLoadedUnasked(kind)) {
    return <UnaskedMedia context={context} onLoad={() => setWanted(true)} />;
  }
  return <Content {...props} context={context} kind={kind} />;
}

interface ContentProps extends BubbleProps {
  context: BubbleContext;
  kind: BubbleKind;
}

/**
 * Switching on `kind.kind` narrows the type, so each case can read the fields that its kind alone
 * carries, such as `place` or `groupId`.
 */
function Content(props: ContentProps) {
  const { context, kind, m, quotedMsg, onQuotePress, mayFetch, onViewOnce, onImagePress } = props;
  switch (kind.kind) {
    case "deleted":
      return <DeletedBubble context={context} />;
    case "location":
      return <LocationBubble context={context} place={kind.place} />;
    case "attachments":
      return (
        <AttachmentsBubble
          context={context}
          attachments={kind.attachments}
          onImagePress={onImagePress}
        />
      );
    case "video":
      return <VideoBubble context={context} onImagePress={onImagePress} />;
    case "audio":
      return <AudioBubble context={context} />;
    case "file":
      return <FileBubble context={context} />;
    case "viewOnceAudio":
      return <ViewOnceAudioBubble context={context} durationS={kind.durationS} />;
    case "viewOnce":
      return <ViewOnceCard context={context} onViewOnce={onViewOnce} />;
    case "image":
      return <PictureBubble context={context} uri={m.mediaUri ?? ""} onImagePress={onImagePress} />;
    case "call":
      return <CallLine context={context} call={kind} />;
    case "groupInvite":
      return <GroupInviteBubble context={context} groupId={kind.groupId} />;
    case "joinRequest":
      return <JoinRequestBubble context={context} {...kind} />;
    case "contact":
      return <ContactCard context={context} card={kind} />;
    case "sticker":
      return <StickerBubble context={context} stickerKey={kind.key} />;
    case "oldGif":
      return <OldGif context={context} />;
    // Text is not held back as a whole. `mayFetch` is handed on as `mayPreview`, and the tap on a
    // placeholder has no part in it.
    case "text":
      return (
        <TextBubble
          context={context}
          quoted={quotedMsg}
          onQuotePress={onQuotePress}
          mayPreview={mayFetch}
        />
      );
  }
}
