import { readFileSync, statSync } from "node:fs";
import { basename } from "node:path";
import { expo } from "./expo";
import type { AndroidApp } from "./phone";
import { SharedObject } from "./sharedObjects";

/** What people hear of the faked phone: its players, and the sounds of its notifications. */

const BYTES_A_SECOND = 64_000 / 8;
/** What lasts no longer is over before anybody looks. */
const SHORT_S = 5;

/** Of those that `app.json` names: Android plays its own short one in place of any other. */
function secondsOf(sound: string): number {
  const { expo: config } = JSON.parse(readFileSync("app.json", "utf8"));
  const plugin = config.plugins.find(([name]: [string]) => name === "expo-notifications");
  const file = plugin[1].sounds.find((path: string) => basename(path) === sound);
  return file ? statSync(file).size / BYTES_A_SECOND : 1;
}

interface Channel {
  sound: string;
  vibrationPattern: readonly number[];
  audioAttributes?: { usage: number };
}

export interface Heard {
  sound: string;
  seconds: number;
  vibratesForS: number;
  /** "telephone", with its own loudness, or "notification". */
  as: string;
}

interface Content {
  title: string;
  data: object;
  sound?: string | boolean | null;
}

const TELEPHONE = 6;

class Recorder extends SharedObject {
  readonly uri = "file:///recording.m4a";
  async prepareToRecordAsync() {}
  record() {}
  getStatus = () => ({ durationMillis: 2_000 });
  stop = async () => ({ url: this.uri, durationMillis: 2_000 });
}

export function createHearing() {
  const channels = new Map<string, Channel>();
  /** The sound of a notification that goes on. One that is shown again begins anew. */
  let rung: { id: string; heard: Heard } | null = null;
  const shown = new Map<string, Content>();
  /** Each sound of a notification that began. */
  const log: Heard[] = [];
  const players = new Set<Player>();
  let isInFront = true;
  let isSilent = false;
  let playsInSilentMode = true;

  /** As the package: what plays as the user leaves is paused, and goes on afterwards. */
  class Player extends SharedObject {
    loop = false;
    playing = false;
    isPausedByPackage = false;
    readonly sound: string;
    constructor(source: { uri?: string } | null) {
      super();
      this.sound = source?.uri ?? "";
      players.add(this);
    }
    play() {
      setTimeout(() => this.tell({ isLoaded: true, currentTime: 0 }));
      if (isSilent && !playsInSilentMode) return; // and has no end either
      this.playing = isInFront;
      this.isPausedByPackage = !isInFront;
      if (!this.loop && this.sound.startsWith("assets")) this.finish(); // the app's own are short
    }
    private tell(status: object) {
      this.emit("playbackStatusUpdate", status);
    }
    private finish() {
      setTimeout(() => this.tell({ isLoaded: true, didJustFinish: true }));
    }
    pause() {
      this.playing = this.isPausedByPackage = false;
    }
    remove() {}
    override release() {
      players.delete(this);
    }
    async seekTo() {}
    replace() {}
    setPlaybackRate() {}
  }

  const present = (id: string, content: Content, channelId: string) => {
    shown.set(id, content);
    const channel = channels.get(channelId);
    if (!channel || content.sound === false) return;
    const { sound, vibrationPattern, audioAttributes } = channel;
    const heard = {
      sound,
      seconds: secondsOf(sound),
      vibratesForS: vibrationPattern.reduce((sum, ms) => sum + ms, 0) / 1_000,
      as: audioAttributes?.usage === TELEPHONE ? "telephone" : "notification",
    };
    rung = heard.seconds > SHORT_S ? { id, heard } : null; // the next one ends the last
    log.push(heard);
  };
  const { ExpoNotificationsHandlerModule: handler } = expo.modules as unknown as Record<
    string,
    { emit(event: string, data: object): void }
  >;
  const asked = new Map<string, () => void>();
  Object.assign(handler as object, {
    async handleNotificationAsync(id: string, behavior: { shouldPlaySound: boolean }) {
      if (behavior.shouldPlaySound) asked.get(id)?.();
      asked.delete(id);
    },
  });
  Object.assign(expo.modules.ExpoNotificationScheduler as object, {
    async scheduleNotificationAsync(
      id: string,
      content: Content,
      trigger: { channelId: string } | null,
    ) {
      const show = () => present(id, content, trigger?.channelId ?? "");
      if (!isInFront) return show();
      asked.set(id, show); // the app decides
      handler?.emit("onHandleNotification", {
        id,
        notification: { date: 0, request: { identifier: id, content, trigger } },
      });
    },
  });
  Object.assign(expo.modules.ExpoNotificationPresenter as object, {
    getPresentedNotificationsAsync: async () =>
      [...shown].map(([identifier, content]) => ({ date: 0, request: { identifier, content } })),
    async dismissNotificationAsync(id: string) {
      shown.delete(id);
      if (rung?.id === id) rung = null;
    },
  });
  Object.assign(expo.modules.ExpoNotificationChannelManager as object, {
    setNotificationChannelAsync: async (id: string, channel: Channel) =>
      void channels.set(id, channel),
  });
  Object.assign(expo.modules.ExpoAudio as object, {
    ...{ AudioPlayer: Player, AudioRecorder: Recorder },
    async setAudioModeAsync(mode: { playsInSilentMode: boolean }) {
      playsInSilentMode = mode.playsInSilentMode;
      for (const player of players) if (isSilent && !playsInSilentMode) player.pause();
    },
  });

  return {
    log,
    players,
    isInFront: () => isInFront,
    /** As its owner has set it. */
    silence: () => {
      isSilent = true;
    },
    titles: () => [...shown.values()].map(({ title }) => title),
    /** Of now. */
    heard: (): string[] => [
      ...(rung ? [rung.heard.sound] : []),
      ...[...players].filter(({ playing }) => playing).map(({ sound }) => `page: ${sound}`),
    ],
    /** The user leaves the app, or returns to it. */
    move(app: AndroidApp, to: "active" | "background") {
      isInFront = to === "active";
      for (const player of players) {
        if (!isInFront && player.playing) player.isPausedByPackage = true;
        player.playing = isInFront && (player.playing || player.isPausedByPackage);
        if (isInFront) player.isPausedByPackage = false;
      }
      app.emit("appStateDidChange", { app_state: to });
    },
  };
}
