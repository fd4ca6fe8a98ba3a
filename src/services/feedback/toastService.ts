/*
 * Hands toasts to whoever has subscribed and keeps just enough to avoid repeats and to withdraw
 * what stays. The ready-made methods end in `show`, which gives an id, remembers the content and
 * notifies the listeners. A withdrawal travels the same way, as a message with `_dismiss` set and
 * the id of the earlier toast. Nothing is kept for later listeners: a toast shown while none is
 * subscribed is not delivered afterwards.
 */
import { phoneSettings } from '#platform/phoneSettings';

export type ToastType = 'success' | 'error' | 'warning' | 'info' | 'achievement' | 'levelup';

export interface ToastMessage {
  id: string;
  type: ToastType;
  message: string;
  description?: string;
  /** Milliseconds; 0 stays until dismissed, none takes the toast view's own time. */
  duration?: number;
  action?: { label: string; onPress: () => void };
  /** Only on a notice that withdraws the toast of this id. */
  _dismiss?: true;
}

export type ToastListener = (toast: ToastMessage) => void;

/**
 * How many toasts are remembered for finding repeats; it does not limit how many may be visible.
 */
const MAX_QUEUE = 5;

function openLocationSettings(): void {
  // If the location settings do not open, the application's own page is tried; if that fails too,
  // the press has no effect.
  phoneSettings
    .openActivity('android.settings.LOCATION_SOURCE_SETTINGS')
    .catch(() => phoneSettings.openApplicationPage())
    .catch(() => undefined);
}

/** Short notices for services that have no screen of their own. It draws nothing: the toast host listens. */
export class ToastService {
  private readonly listeners = new Set<ToastListener>();
  private counter = 0;
  private readonly persistentIds = new Set<string>();
  /** The last toasts shown, oldest first: what they say, and their ids. */
  private readonly recentIds = new Map<string, string>();
  private offlineId: string | null = null;

  subscribe(listener: ToastListener): () => boolean {
    this.listeners.add(listener);
    // Belongs to this subscription alone: a second call answers false and cannot remove the same
    // listener if it has subscribed again since.
    let isSubscribed = true;
    return () => {
      if (!isSubscribed) return false;
      isSubscribed = false;
      this.listeners.delete(listener);
      return true;
    };
  }

  /** A toast that repeats one of the last few is not shown again; its earlier id is answered. */
  show(toast: Omit<ToastMessage, 'id' | '_dismiss'>): string {
    // Description, duration and action are not part of the comparison, so a toast that differs
    // only in these counts as a repeat.
    const content = `${toast.type}:${toast.message}`;
    const earlierId = this.recentIds.get(content);
    // A repeat keeps its old place in the order, so it is not remembered any longer for having
    // been asked for again.
    if (earlierId) return earlierId;

    // A map lists its keys in the order they were added, so the first is the oldest. Room is made
    // before adding, which keeps the size at five or fewer.
    const [oldest] = this.recentIds.keys();
    if (this.recentIds.size >= MAX_QUEUE) this.recentIds.delete(oldest!);
    this.counter += 1;
    const id = `toast-${this.counter}`;
    this.recentIds.set(content, id);
    // Only an explicit 0 stays; a toast without a duration is not collected for `dismissAll`.
    if (toast.duration === 0) this.persistentIds.add(id);
    this.notify({ ...toast, id });
    return id;
  }

  /**
   * Notifies for any id, even one that was never shown, so listeners must bear ids they do not
   * know.
   */
  dismiss(id: string): void {
    this.persistentIds.delete(id);
    this.notify({ id, type: 'info', message: '', _dismiss: true });
  }

  /** Toasts with a time of their own are left to run out. */
  dismissAll(): void {
    // Goes through a copy, because `dismiss` takes each id out of the set.
    for (const id of [...this.persistentIds]) this.dismiss(id);
  }

  /**
   * Listeners go without a notice and must subscribe again. Ids start over at `toast-1`, so one
   * kept from before may come to name another toast.
   */
  reset(): void {
    this.counter = 0;
    this.listeners.clear();
    this.persistentIds.clear();
    this.recentIds.clear();
    this.offlineId = null;
  }

  destroy(): void {
    this.reset();
  }

  removeAllListeners(): void {
    this.listeners.clear();
  }

  success(message: string, description?: string): string {
    return this.show({ type: 'success', message, description });
  }

  error(message: string, description?: string): string {
    return this.show({ type: 'error', message, description, duration: 6000 });
  }

  warning(message: string, description?: string): string {
    return this.show({ type: 'warning', message, description });
  }

  info(message: string, description?: string): string {
    return this.show({ type: 'info', message, description });
  }

  achievement(message: string, points?: number): string {
    // 0 points count as none: 15 gives "+15 XP", 0 gives no description.
    const description = points ? `+${points} XP` : undefined;
    return this.show({ type: 'achievement', message, description, duration: 5000 });
  }

  levelUp(level: number, title: string): string {
    return this.show({
      type: 'levelup',
      message: `Level ${level}!`,
      description: `Ai avansat la ${title}`,
      duration: 5000,
    });
  }

  checkInSuccess(name?: string): string {
    return this.success('Check-in reusit!', name ? `La ${name}` : 'Bafta la munca!');
  }

  checkOutSuccess(workedTime?: string): string {
    return this.success('Check-out reusit!', workedTime ? `Ai lucrat ${workedTime}` : 'Odihna bine meritata!');
  }

  offline(): string {
    // `show` may answer the id of an earlier offline toast, which is then the one that `online`
    // withdraws.
    this.offlineId = this.show({
      type: 'warning',
      message: 'Esti offline',
      description: 'Datele se vor sincroniza automat',
      duration: 0,
    });
    return this.offlineId;
  }

  online(): void {
    const id = this.offlineId;
    // Forgotten before the withdrawal goes out, so a second call, even one from a listener,
    // withdraws nothing.
    this.offlineId = null;
    if (id) this.dismiss(id);
  }

  syncSuccess(count?: number): string {
    // A count of 0 is left out, just like a missing one.
    return this.success('Sincronizare completa', count ? `${count} inregistrari sincronizate` : undefined);
  }

  gpsError(): string {
    return this.show({
      type: 'error',
      message: 'GPS indisponibil',
      description: 'Verifica setarile de locatie',
      action: { label: 'Setari', onPress: openLocationSettings },
    });
  }

  networkError(): string {
    return this.show({
      type: 'error',
      message: 'Eroare de retea',
      description: 'Verifica conexiunea la internet',
    });
  }

  sessionExpired(): string {
    return this.show({
      type: 'error',
      message: 'Sesiune expirata',
      description: 'Te rugam sa te autentifici din nou pentru a sincroniza datele.',
      duration: 10000,
    });
  }

  private notify(toast: ToastMessage): void {
    // A copy, so listeners that join while a toast is being handed out do not receive that one. A
    // listener that throws keeps the toast from those after it.
    for (const listener of [...this.listeners]) listener(toast);
  }
}

export const toastService = new ToastService();
