/** What the maker calls this device and its parts. Empty where the platform doesn't tell. */
export type DeviceNames = () => string[];
