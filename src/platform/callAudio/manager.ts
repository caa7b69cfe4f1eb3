import { NativeModules } from "react-native";

type Package = typeof import("react-native-incall-manager")["default"];
/** Its types leave out what leads the sound to where it goes by itself. */
type Manager = Omit<Package, "setForceSpeakerphoneOn"> & {
  setForceSpeakerphoneOn(flag: boolean | null): void;
};

let loaded: Manager | null | undefined;

/** The package fails at its first call where its native half is missing. */
export function audioManager(): Manager | null {
  if (loaded === undefined) {
    loaded = NativeModules.InCallManager ? require("react-native-incall-manager").default : null;
  }
  return loaded ?? null;
}
