import { type RefObject, useEffect, useEffectEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { useIsShown } from "@/components/shown";
import { themedAlert } from "@/components/themedAlert";
import { useGroups } from "@/store/groups";
import { rememberShownData } from "@/store/shownData";
import type { Group } from "@/types/group";

/**
 * The group of an open page, as it is now. When nothing is left of it, the page closes: whatever is
 * written there would reach nobody. `isLeaving`: the user knows why.
 */
export function useOpenGroup(
  opened: Group,
  onBack: () => void,
  isLeaving?: RefObject<boolean>,
): Group {
  const { t: translate } = useTranslation();
  const isShown = useIsShown();
  const present = useGroups((s) => s.groups.find(({ id }) => id === opened.id));
  const [last, setLast] = useState(present);
  if (present && present !== last) setLast(present);
  const [isStillShown] = useState(rememberShownData);
  const close = useEffectEvent(() => {
    onBack();
    if (!isLeaving?.current && isStillShown())
      themedAlert(opened.name, translate("failures.groupLeft"));
  });
  const isGone = last !== undefined && present === undefined;
  useEffect(() => {
    if (isGone && isShown) close();
  }, [isGone, isShown]);
  return present ?? last ?? opened;
}
