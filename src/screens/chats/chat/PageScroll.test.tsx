import { render } from "@testing-library/react";
import type { ScrollViewProps } from "react-native";
import { expect, onTestFinished, test, vi } from "vitest";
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
  const list = (firstRow: string) => (
    <PageScroll firstRow={firstRow} onScroll={onScroll} onLate={() => {}} />
  );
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

test("where a list has come to rest is told later if it doesn't grow, unless it has moved on", () => {
  onTestFinished(() => void vi.useRealTimers());
  vi.useFakeTimers();
  const told: number[] = [];
  const list = (firstRow: string) => (
    <PageScroll
      firstRow={firstRow}
      onScroll={({ nativeEvent }) => told.push(nativeEvent.contentOffset.y)}
      onLate={() => {}}
    />
  );
  const { rerender, unmount } = render(list("50"));
  const scroll = (y: number, height = 4000) =>
    inner.props.onScroll?.({
      nativeEvent: { contentOffset: { y }, contentSize: { height } },
    } as never);
  inner.props.onContentSizeChange?.(360, 4000);

  rerender(list("51"));
  scroll(40);
  vi.advanceTimersByTime(300);
  rerender(list("52"));
  scroll(0);
  vi.advanceTimersByTime(300);
  expect(told).toEqual([]);
  vi.advanceTimersByTime(200);
  expect(told).toEqual([0]);

  rerender(list("53"));
  scroll(60);
  scroll(70, 4100);
  vi.advanceTimersByTime(500);
  expect(told).toEqual([0, 70]);

  rerender(list("54"));
  scroll(60);
  unmount();
  vi.advanceTimersByTime(500);
  expect(told).toEqual([0, 70]);
});
