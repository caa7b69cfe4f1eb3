/** Work that a native service starts by name, without the interface. */
export interface HeadlessTasks {
  register(name: string, run: () => Promise<void>): void;
}
