/*
 * Gives the label of a time's day and redraws at midnight: the timer sets a new `endsAt`, and that
 * change sets the next timer.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { runAt } from "@/platform/time/timers";
import { dayLabel } from "../bubble/dayLabel";

/**
 * Hour 24 rolls over to 0:00 of the next day.
 */
const endOfToday = (): number => new Date().setHours(24, 0, 0, 0);

/** Also while the chat stays open: at midnight today becomes yesterday. */
export function useDayLabel(time: number): string {
  const { t: translate } = useTranslation();
  const [endsAt, setEndsAt] = useState(endOfToday);
  useEffect(() => runAt(endsAt, () => setEndsAt(endOfToday())), [endsAt]);
  return dayLabel(time, translate("chat.dateToday"), translate("chat.dateYesterday"));
}
