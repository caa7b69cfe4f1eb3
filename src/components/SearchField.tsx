/*
 * Turns `TextField` into a search box with a magnifier before the text and, while there is text, a
 * cross behind it. The text stays with the caller: typing and the cross both report through
 * `onChange`.
 */
import { useRef } from "react";
import { useTranslation } from "react-i18next";
import type { StyleProp, TextInputInstance, ViewStyle } from "react-native";
import type { ThemePalette } from "@/theme";
import { Icon } from "./Icon";
import { IconButton } from "./IconButton";
import { TextField } from "./TextField";

interface SearchFieldProps {
  t: ThemePalette;
  value: string;
  onChange: (text: string) => void;
  placeholder: string;
  autoFocus?: boolean;
  /** The search key. */
  onSubmit?: () => void;
  style?: StyleProp<ViewStyle>;
}

/** With a cross that empties it. */
export function SearchField(props: SearchFieldProps) {
  const { t, value, onChange } = props;
  const { t: translate } = useTranslation();
  const field = useRef<TextInputInstance>(null);
  // The caller's props are spread first, so that the keyboard, icon and cross set here can't be
  // overridden.
  return (
    <TextField
      {...props}
      ref={field}
      keyboard="search"
      icon={<Icon name="Search" size={18} color={t.textDim} />}
      trailing={
        value ? (
          <IconButton
            t={t}
            icon="X"
            size={18}
            color={t.textDim}
            label={translate("contacts.clearSearch")}
            onPress={() => {
              // The cross goes away with the text, so the focus is put back into the field and
              // writing can go on.
              onChange("");
              field.current?.focus();
            }}
          />
        ) : undefined
      }
    />
  );
}
