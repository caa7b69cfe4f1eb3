import { TextField } from "@/components/TextField";
import type { WritingField } from "@/components/useWriting";
import { useTheme } from "@/theme";

interface PinFieldProps {
  label: string;
  placeholder?: string;
  /** Of `useWriting`, which takes only as many digits as fit in: the field may still hold earlier ones. */
  field: WritingField;
  onSubmit: () => void;
}

/** Takes a PIN in a dialog. Nobody can read it over the user's shoulder. */
export function PinField({ label, field, ...props }: PinFieldProps) {
  const { t } = useTheme();
  return (
    <TextField
      {...props}
      {...field}
      t={t}
      autoFocus
      secure
      keyboard="digits"
      aria-label={label}
      enterKeyHint="done"
      onChange={(text) => field.onChange(text.replace(/\D/g, ""))}
    />
  );
}
