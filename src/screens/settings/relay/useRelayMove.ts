/*
 * Holds the state of the relay page: checking an address, then moving to it. A typed or scanned
 * address goes through `verify`; once it has passed, `target` is set, `ask` puts the move up for
 * confirmation and `start` carries it out. The check and the move are separate states, so a failed
 * move doesn't discard a successful check.
 */
import { useState } from "react";
import { type RelayFault, type RelayInfo, verifyRelay } from "@/api/verifyRelay";
import { useMounted } from "@/components/useMounted";
import { useWriting } from "@/components/useWriting";
import { describeHome } from "@/net/homeRelay";
import { type RelayRef, relayRefFromOnion, sameRelay } from "@/net/relay";
import { migrateHomeRelay } from "@/socket/relayMove";
import { useIdentity } from "@/store/identity";

type Check =
  | { kind: "idle" | "verifying" }
  | { kind: "ok"; relay: RelayRef; info: RelayInfo }
  | { kind: "error"; code: RelayFault | "invalid_onion" };

/** A target of null is the official relay. */
type Move =
  | { kind: "idle" | "done" }
  | { kind: "confirm" | "running"; target: RelayRef | null }
  | { kind: "error"; code: string };

/** What is typed, what is known of that relay, and how far the move to it is. */
export function useRelayMove(confirmOwner: () => Promise<boolean>) {
  const identity = useIdentity((s) => s.identity);
  // Passed as a function, so it runs for the first render alone. It isn't a subscription, which is
  // why `start` sets it again after a move.
  const [home, setHome] = useState(describeHome);
  const typed = useWriting();
  const [check, setCheck] = useState<Check>({ kind: "idle" });
  const [move, setMove] = useState<Move>({ kind: "idle" });
  const mounted = useMounted();

  const verify = async (text: string) => {
    const relay = relayRefFromOnion(text);
    // An address that can't be parsed ends here, before the relay is contacted.
    if (!relay) return setCheck({ kind: "error", code: "invalid_onion" });
    setCheck({ kind: "verifying" });
    const result = await verifyRelay(relay);
    if (!mounted.current) return;
    if (result.ok) setCheck({ kind: "ok", relay, info: result.info });
    else setCheck({ kind: "error", code: result.error });
  };

  const start = async () => {
    // Runs only from the state in which `ask` has stored a target.
    if (move.kind !== "confirm" || !identity) return;
    const { target } = move;
    if (!(await confirmOwner())) return setMove({ kind: "idle" });
    setMove({ kind: "running", target });
    try {
      const result = await migrateHomeRelay(target, identity);
      if (!mounted.current) return;
      if (!result.ok) return setMove({ kind: "error", code: result.error });
      setHome(describeHome());
      typed.write("");
      setCheck({ kind: "idle" });
      setMove({ kind: "done" });
    } catch {
      // A thrown error carries no code that the page could use, so it gets a general one.
      if (mounted.current) setMove({ kind: "error", code: "unknown" });
    }
  };

  // A check counts only for the address now in the field. If A's answer arrives after B was typed,
  // the check is ok for A, but `target` stays null.
  const isVerified = check.kind === "ok" && sameRelay(check.relay, relayRefFromOnion(typed.text));
  return {
    home,
    typed: typed.current,
    field: {
      ...typed.field,
      onChange(text: string) {
        typed.field.onChange(text.trim().toLowerCase());
        setCheck({ kind: "idle" });
      },
    },
    check,
    move,
    isBusy: check.kind === "verifying" || move.kind === "running",
    /** Null while there is none that may be moved to. */
    target: isVerified && identity ? check.relay : null,
    verify,
    /** Of a code that was scanned. */
    take: (onion: string) => {
      // The field has to hold the scanned address as well, or the comparison in `isVerified` would
      // fail after a good check.
      typed.write(onion.trim().toLowerCase());
      void verify(onion);
    },
    // Null means the official relay here, unlike the returned `target`, where it means that there
    // is nothing to move to.
    ask: (target: RelayRef | null) => setMove({ kind: "confirm", target }),
    cancel: () => setMove({ kind: "idle" }),
    start,
  };
}
