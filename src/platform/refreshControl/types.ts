import type { ReactElement, ReactNode } from "react";
import type { RefreshControlProps } from "react-native";

/** Goes around a list that is pulled to be loaded anew. */
export type RefreshControl = (
  props: RefreshControlProps & { children?: ReactNode },
) => ReactElement | null;
