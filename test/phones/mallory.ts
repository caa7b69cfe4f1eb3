import { setTimeout as pause } from "node:timers/promises";
import type { Owner } from "./owner";
import { type Phone, startPhone } from "./phone";
import type { Relays } from "./relays";
import { until } from "./until";

/** Those whom he needs for it may be away. */
const PATIENCE_MS = 2_000;
const INTERVAL_MS = 300;

/** Passes on to one what another one has sealed for him, also when that one has a new phone since then. */
export class Mallory {
  private phone: Promise<Phone> | null = null;
  private chosen: readonly [writer: Owner, victim: Owner] | null = null;

  constructor(private readonly relays: Relays) {}

  private async start(): Promise<Phone> {
    const phone = await startPhone({ relays: this.relays, name: "Mallory" });
    await phone.app.keepSealed();
    void this.goOn(phone);
    return phone;
  }

  /** From now on he comes between these two. The victim may have blocked him. */
  async choose(writer: Owner, victim: Owner, isBlocked: boolean): Promise<void> {
    this.phone ??= this.start();
    const mallory = await this.phone;
    for (const { phone } of [writer, victim]) {
      await phone.scan(mallory);
      await mallory.scan(phone);
      await phone.app.write(mallory.orvelId, "hello").catch(() => {});
      const hears = async () => (await mallory.app.texts(phone.orvelId)).length > 0;
      await until(hears, PATIENCE_MS).catch(() => {});
    }
    await victim.phone.app.contacts.setBlocked(mallory.orvelId, isBlocked);
    this.chosen = [writer, victim];
  }

  private async goOn(mallory: Phone): Promise<void> {
    for (; mallory.isOn; await pause(INTERVAL_MS)) {
      if (!this.chosen) continue;
      const [writer, victim] = this.chosen;
      const passing = mallory.app.passOn(writer.phone.orvelId, victim.phone.orvelId);
      await passing.catch(() => {}); // a relay refuses it, or he is off
    }
  }
}
