export interface NotificationContent {
  title: string;
  body: string;
  data?: Record<string, unknown>;
  sound?: boolean;
  badge?: number;
  categoryIdentifier?: string;
  /** For phones that know no channels yet. */
  priority?: 'max';
}

export type NotificationTrigger =
  | { type: 'now' }
  | { type: 'date'; at: number }
  | { type: 'interval'; seconds: number; repeats: boolean }
  /** Weekday 1 is Sunday. */
  | { type: 'weekly'; weekday: number; hour: number; minute: number };

export interface NotificationRequest {
  /** The same identifier replaces the earlier notice. */
  identifier?: string;
  content: NotificationContent;
  trigger: NotificationTrigger;
  channelId?: string;
}

export interface ShownNotification {
  identifier: string;
  content: NotificationContent;
  deliveredAt: number | null;
}

export interface NotificationTap {
  notification: ShownNotification;
  /** "default" for a tap on the notice itself, else the identifier of the pressed button. */
  actionIdentifier: string;
}

export interface ForegroundPresentation {
  banner: boolean;
  list: boolean;
  sound: boolean;
  badge: boolean;
}

export interface NotificationService {
  pushToken(projectId?: string): Promise<string | null>;
  /** No message reaches this phone any more, until `pushToken` is asked for again. Rejects without a network. */
  giveUpPushToken(): Promise<void>;
  post(request: NotificationRequest): Promise<string>;
  scheduled(): Promise<{ identifier: string; content: NotificationContent; trigger: NotificationTrigger }[]>;
  shown(): Promise<ShownNotification[]>;
  cancel(identifier: string): Promise<void>;
  dismiss(identifier: string): Promise<void>;
  /**
   * Always the phone's HIGH importance. A private channel's notices hide their text on a locked screen. Android changes
   * neither of the two later.
   */
  setChannel(
    id: string,
    channel: { name: string; vibrationPattern?: number[]; lightColor?: string; isPrivate?: boolean },
  ): Promise<void>;
  setCategory(
    id: string,
    buttons: {
      identifier: string;
      title: string;
      isDestructive?: boolean;
      isAuthenticationRequired?: boolean;
      opensApp?: boolean;
    }[],
  ): Promise<void>;
  setBadge(count: number): Promise<void>;
  /** The last rule set wins. */
  setForegroundRule(
    rule: (notification: ShownNotification) => ForegroundPresentation | Promise<ForegroundPresentation>,
  ): void;
  onReceived(listener: (notification: ShownNotification) => void): () => void;
  onTapped(listener: (tap: NotificationTap) => void): () => void;
  /** The tap that started the application, once it is asked for. */
  launchTap(): Promise<NotificationTap | null>;
  forgetLaunchTap(): Promise<void>;
}

export interface NotificationsPort {
  /** Null where the phone offers none; decided once a process. */
  service(): NotificationService | null;
}
