export interface Position {
  latitude: number;
  longitude: number;
}

export interface FoundPosition extends Position {
  /** How far off the phone may be. Kilometres, where the user lets the app know a rough place only. */
  accuracyM: number;
}

/** As the phone names it; parts that it doesn't know are missing. */
export interface PlaceName {
  street?: string | null;
  streetNumber?: string | null;
  city?: string | null;
  subregion?: string | null;
  country?: string | null;
}

export interface Location {
  /** Asks the user. To be called within `withPickingGuard`. */
  requestAccess(): Promise<boolean>;
  /** Where the phone is now, mostly within some hundred metres or better. */
  current(): Promise<FoundPosition>;
  /** Null where the phone knows no names. */
  nameOf(position: Position): Promise<PlaceName | null>;
}
