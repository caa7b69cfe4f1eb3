import type { ReactNode } from "react";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { DialogButtons, type DialogButtonsProps } from "./DialogButtons";
import { DialogCard } from "./DialogCard";

interface DialogFormProps extends DialogButtonsProps {
  t: ThemePalette;
  title: string;
  /** What it is for. */
  text?: string;
  /** The field, and what belongs to it. */
  children: ReactNode;
}

/** The app's own explanations fit in with the largest letters. A name in one can be endless. */
const MAX_TEXT_LINES = 24;

/** A dialog that asks for one thing. */
export function DialogForm({ t, title, text, children, ...buttons }: DialogFormProps) {
  return (
    <DialogCard t={t}>
      <AppText t={t} kind="heading">
        {title}
      </AppText>
      {text ? (
        <AppText t={t} color={t.textDim} numberOfLines={MAX_TEXT_LINES}>
          {text}
        </AppText>
      ) : null}
      {children}
      <DialogButtons t={t} {...buttons} />
    </DialogCard>
  );
}
