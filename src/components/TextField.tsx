import { type ReactNode, type Ref, useImperativeHandle, useState } from "react";
import {
  type StyleProp,
  StyleSheet,
  TextInput,
  type TextInputInstance,
  type TextInputProps,
  type TextStyle,
  View,
  type ViewStyle,
} from "react-native";
import { sendWithReturnKey } from "@/platform/returnKey";
import { FONTS, type ThemePalette } from "@/theme";
import { withLatinDigits } from "@/utils/latinDigits";
import { AppText } from "./AppText";
import { FieldLabel } from "./FieldLabel";
import { CONTROL_HEIGHT } from "./metrics";
import { useFirstFocus } from "./useFirstFocus";

const AS_WRITTEN = { autoCapitalize: "none", autoCorrect: false, spellCheck: false } as const;

/**
 * The keyboard for what is written: "code" is for hosts, keys and the app's own links, "id" for Orvel IDs.
 * "exact" is for names and others' links, where the digits of another script say something else.
 */
const KEYBOARDS = {
  text: {},
  name: { ...AS_WRITTEN, autoCapitalize: "words" },
  search: { ...AS_WRITTEN, enterKeyHint: "search" },
  code: AS_WRITTEN,
  exact: AS_WRITTEN,
  id: { ...AS_WRITTEN, autoCapitalize: "characters" },
  digits: { ...AS_WRITTEN, inputMode: "numeric" },
} as const satisfies Record<string, TextInputProps>;

type FieldKeyboard = keyof typeof KEYBOARDS;

type PassedOn =
  | "autoFocus"
  | "enterKeyHint"
  | "maxLength"
  | "onBlur"
  | "onFocus"
  | "onSelectionChange"
  | "testID";

interface InputProps extends Pick<TextInputProps, PassedOn> {
  t: ThemePalette;
  /** What is to be saved or sent comes from `useWriting`, with all that its field needs. */
  value: string;
  onChange: (text: string) => void;
  placeholder?: string;
  /** Read out by screen readers in place of the label or placeholder. */
  "aria-label"?: string;
  keyboard?: FieldKeyboard;
  /** Hides what is written. */
  secure?: boolean;
  /** Grows with its text, up to six lines. With `onSubmit` the return key sends. */
  multiline?: boolean;
  /** Lines that a field with several lines has while it is empty. */
  rows?: number;
  disabled?: boolean;
  /** Has the accent's border also while it isn't in use. */
  marked?: boolean;
  /** Before the text. */
  icon?: ReactNode;
  /** Behind the text, such as an `IconButton`. */
  trailing?: ReactNode;
  /** The return key. */
  onSubmit?: () => void;
  ref?: Ref<TextInputInstance>;
}

interface TextFieldProps extends InputProps {
  /** Stands over the field. */
  label?: string;
  /** Stands under it. */
  error?: string | null;
  style?: StyleProp<ViewStyle>;
}

export function TextField({ label, error, style, ...input }: TextFieldProps) {
  const { t, placeholder, disabled } = input;
  return (
    <View style={[styles.field, disabled && styles.disabled, style]}>
      {label ? <FieldLabel t={t} text={label} /> : null}
      <Box aria-label={label ?? placeholder} {...input} isWrong={Boolean(error)} />
      {error ? (
        <AppText
          t={t}
          kind="secondary"
          role="alert"
          aria-live="polite"
          color={t.danger}
          style={styles.note}
        >
          {error}
        </AppText>
      ) : null}
    </View>
  );
}

function Box({
  icon,
  trailing,
  marked = false,
  isWrong,
  ...input
}: InputProps & { isWrong: boolean }) {
  const { t, onFocus, onBlur } = input;
  const [inUse, setInUse] = useState(false);
  const borderColor = isWrong ? t.danger : inUse || marked ? t.accent : t.borderStrong;
  return (
    <View
      style={[
        styles.box,
        inUse && styles.inUse,
        { backgroundColor: t.surface, borderColor, borderRadius: t.radius },
      ]}
    >
      <View style={styles.writing}>
        {icon ? <View style={styles.icon}>{icon}</View> : null}
        <Input
          {...input}
          onFocus={(event) => {
            setInUse(true);
            onFocus?.(event);
          }}
          onBlur={(event) => {
            setInUse(false);
            onBlur?.(event);
          }}
          style={[icon ? styles.afterIcon : null, trailing ? styles.beforeTrailing : null]}
        />
      </View>
      {trailing}
    </View>
  );
}

function Input({
  t,
  ref,
  autoFocus = false,
  onChange,
  keyboard = "text",
  secure = false,
  multiline = false,
  rows = 1,
  disabled = false,
  onSubmit,
  style,
  ...rest
}: Omit<InputProps, "icon" | "trailing" | "marked"> & { style: StyleProp<TextStyle> }) {
  const isCode = keyboard === "code" || keyboard === "id";
  const hasDigits = isCode || keyboard === "digits";
  const isMono = isCode || keyboard === "exact";
  const first = useFirstFocus(autoFocus);
  useImperativeHandle(ref, () => first.ref.current as TextInputInstance, [first.ref]);
  return (
    <TextInput
      {...KEYBOARDS[keyboard]}
      {...(secure && AS_WRITTEN)}
      {...rest}
      {...first}
      {...(multiline && onSubmit ? sendWithReturnKey(onSubmit) : { onSubmitEditing: onSubmit })}
      onChangeText={hasDigits ? (typed) => onChange(withLatinDigits(typed)) : onChange}
      editable={!disabled}
      secureTextEntry={secure}
      multiline={multiline}
      placeholderTextColor={t.textDim}
      cursorColor={t.accent}
      selectionColor={`${t.accent}55`}
      autoComplete="off" // what is written here is nobody else's to keep
      importantForAutofill="no"
      style={[
        styles.input,
        { color: t.text, fontFamily: isMono ? FONTS.mono : FONTS.regular },
        keyboard === "id" && styles.id,
        multiline && [styles.lines, { minHeight: heightOf(rows) }],
        style,
      ]}
    />
  );
}

const MOST_LINES = 6;
const LINE_HEIGHT = 22;
/** Without the border, which is twice as wide while the field is in use. */
const INNER_HEIGHT = CONTROL_HEIGHT - 4;
const heightOf = (lines: number) => INNER_HEIGHT + (lines - 1) * LINE_HEIGHT;

const styles = StyleSheet.create({
  field: { gap: 6 },
  disabled: { opacity: 0.5 },
  note: { paddingHorizontal: 4 },
  box: { flexDirection: "row", alignItems: "flex-end", borderWidth: 1, padding: 1 },
  inUse: { borderWidth: 2, padding: 0 },
  writing: { flex: 1, flexDirection: "row" },
  // The text reaches under it, so that a touch on it begins to write.
  icon: {
    position: "absolute",
    width: 46,
    height: INNER_HEIGHT,
    alignItems: "center",
    justifyContent: "center",
    pointerEvents: "none",
  },
  input: {
    flex: 1,
    minWidth: 0,
    minHeight: INNER_HEIGHT,
    paddingHorizontal: 16,
    paddingVertical: 0,
    fontSize: 16,
    outlineStyle: "solid",
    outlineWidth: 0, // the border shows the field in use
  },
  afterIcon: { paddingLeft: 46 },
  beforeTrailing: { paddingRight: 4 },
  id: { textTransform: "uppercase" },
  lines: {
    maxHeight: heightOf(MOST_LINES),
    paddingVertical: (INNER_HEIGHT - LINE_HEIGHT) / 2,
    lineHeight: LINE_HEIGHT,
    textAlignVertical: "top",
  },
});
