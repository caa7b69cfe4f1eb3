/** The language codes that the user prefers, most preferred first, in lower case without region. */
export type DeviceLanguages = () => string[];
