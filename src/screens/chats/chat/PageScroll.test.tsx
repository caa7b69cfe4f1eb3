import { render } from "@testing-library/react";
import type { ScrollViewProps } from "react-native";
import { expect, test, vi } from "vitest";
import { PageScroll } from "./PageScroll";

const inner = vi.hoisted(() => ({ props: {} as ScrollViewProps }));
vi.mock("react-native", async (original) => ({
  ...(await original<typeof import("react-native")>()),
  ScrollView: (props: ScrollViewProps) => {
    inner.props = props;
    return null;
  },
}));

test("what was on its way when a page came isn't taken for the list's new place", () => {
  const onScroll = vi.fn();
  const list = (firstRow: string) => <PageScroll firstRow={firstRow} onScroll={onScroll} />;
  const { rerender } = render(list("50"));
  const scroll = (height: number) => {
    onScroll.mockClear();
    inner.props.onScroll?.({ nativeEvent: { contentSize: { height } } } as never);
    return onScroll.mock.calls.length === 1;
  };
  inner.props.onContentSizeChange?.(360, 4000);
  expect(scroll(4000)).toBe(true);

  rerender(list("100"));
  expect(scroll(4000)).toBe(false);
  inner.props.onContentSizeChange?.(360, 8000);
  expect([scroll(4100), scroll(8000)]).toEqual([false, true]);

  rerender(list("99")); // the newest is gone
  inner.props.onContentSizeChange?.(360, 7900);
  expect(scroll(7900)).toBe(true);
});
