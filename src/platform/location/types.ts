export interface Position {
  latitude: number;
  longitude: number;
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
  /** Where the phone is now, within some hundred metres or better. */
  current(): Promise<Position>;
  /** Null where the phone knows no names. */
  nameOf(position: Position): Promise<PlaceName | null>;
}
