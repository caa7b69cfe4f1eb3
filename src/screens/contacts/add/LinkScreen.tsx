/*
 * Shows the user's own identity link and offers to copy or share it. The link comes from
 * `useOwnLink`, which is given the encoder, and while it is empty both buttons are disabled.
 * Copying changes the label, the spoken label and the ink of its button; sharing wraps the same
 * link in an invitation text. The warning at the end is longer when the user's address names a
 * relay.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet } from "react-native";
import { AppText } from "@/components/AppText";
import { Button } from "@/components/Button";
import { ButtonRow } from "@/components/ButtonRow";
import { Card } from "@/components/Card";
import { Page } from "@/components/Page";
import { PrimaryButton } from "@/components/PrimaryButton";
import { useCopy } from "@/components/useCopy";
import { encodeIdentityLink } from "@/net/inviteLinks";
import { shareText } from "@/platform/share/shareText";
import { useTheme } from "@/theme";
import { buildInviteMessage } from "../buildInviteMessage";
import { useOwnAddressParts, useOwnLink } from "../ownAddress";
import { WarningBox } from "./WarningBox";

/**
 * In milliseconds: the copy button is meant to show its changed state for two seconds.
 */
const COPIED_SHOWN_MS = 2000;

/** The user's own link, to be sent to somebody who then adds the user. */
export function LinkScreen({ onBack }: { onBack: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Has to be falsy while there is nothing to send, since `disabled={!link}` is all that holds
  // back both buttons.
  const link = useOwnLink(encodeIdentityLink);
  const { relay } = useOwnAddressParts();
  // These are keys, not texts; they are translated one by one and joined with a space into a
  // single paragraph. With a relay there are two, otherwise just the first.
  const warnings = ["addContact.linkWarning", ...(relay ? ["addContact.linkWarningOwnRelay"] : [])];
  const { copied, copy } = useCopy(COPIED_SHOWN_MS);
  // The link goes in twice, inside the message and on its own as `url`. Nothing here waits for the
  // share or reacts to how it ends.
  const share = () => void shareText({ message: buildInviteMessage(translate, link), url: link });
  return (
    <Page t={t} title={translate("addContact.linkTitle")} onBack={onBack}>
      <AppText t={t} color={t.textDim}>
        {translate("addContact.linkIntro")}
      </AppText>
      <Card t={t}>
        <AppText t={t} kind="label">
          {translate("addContact.yourLinkLabel")}
        </AppText>
        <AppText t={t} kind="mono" selectable testID="own-link">
          {link}
        </AppText>
      </Card>
      <ButtonRow gap={10}>
        <Button
          t={t}
          label={translate(copied ? "addContact.copied" : "addContact.copyLink")}
          aria-label={translate(copied ? "addContact.copiedA11y" : "addContact.copyLinkA11y")}
          disabled={!link}
          onPress={() => copy(link)}
          ink={copied ? t.accent : t.text}
          look={{ borderColor: t.borderStrong }}
          style={styles.button}
        />
        <PrimaryButton
          t={t}
          label={translate("addContact.share")}
          aria-label={translate("addContact.shareA11y")}
          disabled={!link}
          onPress={share}
          style={styles.button}
        />
      </ButtonRow>
      <WarningBox t={t} text={warnings.map((key) => translate(key)).join(" ")} />
    </Page>
  );
}

/**
 * Growing from the label's width, rather than from zero as `flex: 1` would, leaves a longer label
 * more room.
 */
const styles = StyleSheet.create({ button: { flexGrow: 1, paddingHorizontal: 12 } });
