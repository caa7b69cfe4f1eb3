/*
 * Plays real touch and mouse input, sent through the browser's debugging protocol, on a short list
 * of messages, and checks which one moves, is answered or is held. The helpers turn a message's
 * text into a point in the window and start the gesture there. A Fingers object keeps its points
 * between calls, so a test can interleave several fingers in an order of its own.
 */
import { render, screen, waitFor } from "@testing-library/react";
import { Pressable, Text } from "react-native";
import { beforeEach, expect, test, vi } from "vitest";
import { cdp } from "vitest/browser";
import { ScrollView } from "@/components/lists";
import { Phone } from "../../../../test/renderScreen";
import { SwipeableMessage, SwipeableMessages } from "./SwipeableMessage";

const reply = vi.fn();
const hold = vi.fn();

beforeEach(() => {
  vi.clearAllMocks();
  // The name is at once the visible text, the argument the mocks record and the switch: only
  // "deleted" is drawn disabled.
  const message = (name: string) => (
    <SwipeableMessage onReply={() => reply(name)} disabled={name === "deleted"}>
      <Pressable onLongPress={() => hold(name)}>
        <Text>{name}</Text>
      </Pressable>
    </SwipeableMessage>
  );
  render(
    <SwipeableMessages disabled={false}>
      <ScrollView>
        <Text style={{ lineHeight: 100 }}>today</Text>
        {message("first")}
        {message("second")}
        {message("deleted")}
      </ScrollView>
    </SwipeableMessages>,
    { wrapper: Phone },
  );
});

interface Point {
  x: number;
  y: number;
}

/** In the window, which may show the page as a frame, and smaller. */
function placeOf(name: string): Point {
  const { y, height } = screen.getByText(name).getBoundingClientRect();
  // Without a frame the fallback makes the scale 1 and the offset 0. In a frame at x 100, drawn at
  // half size, the point is at 100 + 0.5 * 200 = 200.
  const frame = window.frameElement?.getBoundingClientRect() ?? new DOMRect(0, 0, innerWidth);
  const scale = frame.width / innerWidth;
  return { x: frame.x + scale * 200, y: frame.y + scale * (y + height / 2) };
}

/** They stay where they are until they are moved. */
class Fingers {
  private readonly points = new Map<number, Point>();

  private tell(type: "touchStart" | "touchMove" | "touchEnd"): Promise<unknown> {
    const touchPoints = [...this.points].map(([id, point]) => ({ id, ...point }));
    return cdp().send("Input.dispatchTouchEvent", { type, touchPoints });
  }

  async lay(id: number, name: string): Promise<void> {
    this.points.set(id, placeOf(name));
    await this.tell("touchStart");
  }

  async move(id: number, byX: number): Promise<void> {
    const { x, y } = this.points.get(id) ?? { x: 0, y: 0 };
    // Each part counts from the start, not from the last point: -100 gives -20, -50, -100. The
    // first step is already past the 10 at which the pan becomes active.
    for (const part of [0.2, 0.5, 1]) {
      this.points.set(id, { x: x + part * byX, y });
      await this.tell("touchMove");
    }
  }

  async lift(id: number): Promise<void> {
    // Removed before the event is sent, which thus lists only the fingers still down, and none
    // after the last.
    this.points.delete(id);
    await this.tell("touchEnd");
  }
}

/**
 * Beyond the 64 that a reply needs, and beyond the 84 where the message stops.
 */
const FAR = -100;

async function swipe(name: string): Promise<void> {
  const fingers = new Fingers();
  await fingers.lay(1, name);
  await fingers.move(1, FAR);
  await fingers.lift(1);
}

async function swipeWithMouse(name: string): Promise<void> {
  const { x, y } = placeOf(name);
  const tell = (type: "mousePressed" | "mouseMoved" | "mouseReleased", toX: number) =>
    cdp().send("Input.dispatchMouseEvent", { type, x: toX, y, button: "left", clickCount: 1 });
  await tell("mousePressed", x);
  for (const part of [0.2, 0.5, 1]) await tell("mouseMoved", x + part * FAR);
  await tell("mouseReleased", x + FAR);
}

const leftOf = (name: string): number => screen.getByText(name).getBoundingClientRect().left;

test.each([
  ["a finger", swipe],
  ["a mouse", swipeWithMouse],
])(
  "%s that swipes a message moves it alone, begins an answer and lets it go back",
  async (_, by) => {
    const left = leftOf("first");
    await by("first");
    await waitFor(() => expect(leftOf("first")).toBeLessThan(left));
    // At rest all messages share one left edge, so a single measured value serves for both.
    expect(leftOf("second")).toBe(left);
    expect(reply.mock.calls).toEqual([["first"]]);
    await waitFor(() => expect(leftOf("first")).toBe(left));
  },
);

test("what can't be answered leaves the message alone that was swiped before", async () => {
  // "today" lies in no message and "deleted" ignores touches. Both follow a swipe that worked, so
  // "first" would be answered again if the gesture didn't forget it when a new one begins.
  for (const name of ["first", "today", "deleted", "second"]) await swipe(name);
  await waitFor(() => expect(reply.mock.calls).toEqual([["first"], ["second"]]));
});

test("of two fingers the first one says which message is answered", async () => {
  const fingers = new Fingers();
  await fingers.lay(1, "first");
  await fingers.lay(2, "second");
  // The second finger moves first, yet its touch counted two fingers and so didn't replace the
  // message already held.
  await fingers.move(2, FAR);
  await fingers.move(1, FAR);
  await fingers.lift(1);
  await fingers.lift(2);
  await waitFor(() => expect(reply.mock.calls).toEqual([["first"]]));
});

test("a message that is touched for the first time keeps the finger", async () => {
  const fingers = new Fingers();
  await fingers.lay(1, "first");
  // The first touch draws the message anew with its hint; the long press has to survive that.
  await waitFor(() => expect(hold.mock.calls).toEqual([["first"]]));
  await fingers.lift(1);
});
