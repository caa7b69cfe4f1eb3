/**
 * Plain data on one call: its contact, direction, medium, outcome and times.
 */
export interface CallRecord {
  id: string;
  contactId: string;
  direction: "in" | "out";
  media: "audio" | "video";
  status: "missed" | "answered" | "declined";
  startedAt: number;
  durationS: number;
}
