import { TextField } from "@/components/TextField";
import { useTheme } from "@/theme";

interface PinFieldProps {
  label: string;
  placeholder?: string;
  /** How many digits fit in. */
  length: number;
  value: string;
  onChange: (pin: string) => void;
  onSubmit: () => void;
}

/** Takes a PIN in a dialog. Nobody can read it over the user's shoulder. */
export function PinField({ label, length, onChange, ...field }: PinFieldProps) {
  const { t } = useTheme();
  return (
    <TextField
      {...field}
      t={t}
      autoFocus
      secure
      keyboard="digits"
      aria-label={label}
      enterKeyHint="done"
      onChange={(text) => onChange(text.replace(/\D/g, "").slice(0, length))}
    />
  );
}
