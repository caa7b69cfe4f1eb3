/*
 * Draws a `Button` in the text colour with a strong border; a caller's own `ink` or `look` is
 * overridden.
 */
import { Button, type ButtonProps } from "./Button";

export function GhostButton(props: ButtonProps) {
  const { text, borderStrong } = props.t;
  return <Button {...props} ink={text} look={{ borderColor: borderStrong }} />;
}
