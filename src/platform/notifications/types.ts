/** A kind of notifications that the user can silence by itself in the system's settings. */
export interface NotificationChannel {
  id: string;
  name: string;
  importance: "high" | "max";
  /** Pause, vibration, pause, … */
  vibrationMs: readonly number[];
  lightColor: string;
  /** A sound shipped with the app, or "default". */
  sound: string;
  /** It is as loud as the phone rings for calls. */
  isRingtone?: boolean;
  showsBadge?: boolean;
  bypassesDoNotDisturb?: boolean;
}

export interface NotificationButton {
  id: string;
  title: string;
  /** The button takes a text. */
  input?: { placeholder: string; submit: string };
  /** Else it works while the app stays where it is. */
  opensApp?: boolean;
  isDestructive?: boolean;
}

export type NotificationCategories = Readonly<Record<string, readonly NotificationButton[]>>;

export interface NewNotification {
  /** It replaces one of the same id. */
  id?: string;
  title: string;
  body: string;
  /** Comes back with a press. Only JSON. */
  data?: object;
  /** Without one it goes to the system's own. */
  channel?: string;
  /** Whose buttons it has. */
  category?: string;
  priority?: "default" | "high" | "max";
  /** A sound shipped with the app, or "default", which holds without a value too; null for none. */
  sound?: string | null;
}

export interface ShownNotification {
  id: string;
  data: unknown;
}

export interface NotificationPress {
  notificationId: string;
  data: unknown;
  /** Null for the notification itself. */
  button: string | null;
  text?: string;
}

/** What it does with a press. */
export type PressListener = (press: NotificationPress) => Promise<void>;

export interface Notifications {
  /** "askable": the user has not decided for good. */
  permission(): Promise<"granted" | "askable" | "denied">;
  /** Ends when the user has answered, which may be never. */
  askPermission(): Promise<boolean>;
  setUp(channels: readonly NotificationChannel[], categories: NotificationCategories): void;
  /** Decides by its data whether one that comes from outside is shown while the app is on screen. */
  filterOnScreen(isShown: (data: unknown) => boolean): void;
  /** Fails when the user doesn't allow it. */
  show(notification: NewNotification): Promise<void>;
  shown(): Promise<ShownNotification[]>;
  dismiss(id: string): Promise<void>;
  dismissAll(): Promise<void>;
  /** Every press once: also those that have started the app, or came before there was a listener. */
  onPress(listener: PressListener): void;
  /**
   * For the task that a notification starts in the background: ends when the listener is done with
   * the press that its data tell of. They may tell of something else.
   */
  takePressOf(taskData: unknown): Promise<void>;
  /** On the app's icon; 0 for none. */
  setBadge(count: number): Promise<void>;
}
