import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, Text } from "react-native";
import { FONTS } from "@/theme";
import { withoutGuard } from "@/utils/textGuard";
import { endOfLines } from "./longText";
import { MarkedText, type MarkedTextProps, useLinkHold } from "./MarkedText";
import { WholeText } from "./WholeText";

/** A text that somebody has written, as long as they liked. */
export function FormattedText({ body: stored, ...look }: MarkedTextProps) {
  const body = withoutGuard(stored); // what somebody selects may leave the app
  const end = endOfLines(body);
  if (end === body.length) return <MarkedText {...look} body={body} />;
  return <LongText {...look} body={body} end={end} />;
}

/** As far as `end`, with a way to the rest. */
function LongText({ body, end, ...look }: MarkedTextProps & { end: number }) {
  const { t, onAccent = false } = look;
  const { t: translate } = useTranslation();
  const [isWhole, setWhole] = useState(false);
  const hold = useLinkHold();
  return (
    <>
      <MarkedText {...look} body={body.slice(0, end).trimEnd()}>
        <Text>{"…\n"}</Text>
        <Text
          role="link" // Android's screen reader finds nothing else within a text
          onPress={() => setWhole(true)}
          onLongPress={hold}
          style={[styles.more, !onAccent && { color: t.accent }]}
        >
          {translate("chat.showWhole")}
        </Text>
      </MarkedText>
      {isWhole ? (
        <WholeText body={body} isPlain={look.isPlain} onClose={() => setWhole(false)} />
      ) : null}
    </>
  );
}

const styles = StyleSheet.create({
  more: { fontFamily: FONTS.semiBold, textDecorationLine: "underline" },
});
