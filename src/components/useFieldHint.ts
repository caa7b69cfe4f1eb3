import { useTranslation } from "react-i18next";
import { useWindowDimensions } from "react-native";
import { TOUCH_SIZE } from "./metrics";

/** What a letter of a hint takes on average. */
const LETTER_PX = 9.3;
/** Around the buttons, and around the text in the field. */
const EDGES_PX = 52;

/** For a field among so many buttons: `hint` where it has room, or a short one, or none. */
export function useFieldHint(hint: string, buttons: number, short?: string): string {
  const { t: translate } = useTranslation();
  const { width, fontScale } = useWindowDimensions();
  const letters = (width - buttons * TOUCH_SIZE - EDGES_PX) / (LETTER_PX * fontScale);
  const hints = [hint, short ?? translate("chat.shortPlaceholder")];
  return hints.find(({ length }) => length <= letters) ?? "";
}
