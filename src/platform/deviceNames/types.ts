/** What the maker calls this device and its parts. Empty where the platform doesn't tell. */
export type DeviceNames = () => string[];

/** The API level, as a text. Empty where the platform doesn't tell. */
export type SystemVersion = () => string;
