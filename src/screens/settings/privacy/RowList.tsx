import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { Row } from "@/components/Row";
import { useTheme } from "@/theme";

export interface RowItem {
  icon: IconName;
  label: string;
  sub?: string;
  /** Without it the row only informs. */
  onPress?: () => void;
  iconColor?: string;
}

/** The rows of a section; a false one isn't there. */
export function RowList({ items }: { items: readonly (RowItem | false)[] }) {
  const { t } = useTheme();
  const shown = items.filter((item) => !!item);
  return shown.map(({ icon, iconColor = t.textDim, ...row }) => (
    <Row
      key={row.label}
      t={t}
      noBorder={row.label === shown.at(-1)?.label}
      icon={<Icon name={icon} color={iconColor} />}
      {...row}
    />
  ));
}
