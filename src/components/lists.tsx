import type { ComponentProps, RefAttributes } from "react";
import {
  type FlatListProps,
  FlatList as NativeFlatList,
  ScrollView as NativeScrollView,
  SectionList as NativeSectionList,
  type SectionListProps,
} from "react-native";

/** While the keyboard is open, React Native's own would take the first tap on a button only to close it. */
const TAPS = { keyboardShouldPersistTaps: "handled" } as const;

export const ScrollView = (props: ComponentProps<typeof NativeScrollView>) => (
  <NativeScrollView {...TAPS} {...props} />
);

export const FlatList = <Item,>(
  props: FlatListProps<Item> & RefAttributes<NativeFlatList<Item>>,
) => <NativeFlatList {...TAPS} {...props} />;

export const SectionList = <Item, Section>(
  props: SectionListProps<Item, Section> & RefAttributes<NativeSectionList<Item, Section>>,
) => <NativeSectionList {...TAPS} {...props} />;
