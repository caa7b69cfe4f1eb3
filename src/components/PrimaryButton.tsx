/*
 * Gives `Button` the accent's colours, which override the caller's `ink` and `look`.
 */
import { Button, type ButtonProps } from "./Button";

export function PrimaryButton(props: ButtonProps) {
  const { accent, accentInk } = props.t;
  return <Button {...props} ink={accentInk} look={{ backgroundColor: accent }} />;
}
