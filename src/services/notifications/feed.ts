import { mmkvStorage } from '@/database/mmkvStorage';
import { createChain } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import {
  captureNotificationScope,
  isNotificationScopeCurrent,
  type NotificationScope,
  revokeNotificationScope,
} from './scope';
import type { NewNotification, WorkerNotification } from './types';

const MAX_NOTIFICATIONS = 50;

const STATE_KEY = '@notif_state_v2';
/** Of versions that kept the feed without its owner. */
const LEGACY_KEYS = ['@notif_feed_v1', '@notif_sig_v1', '@notif_seeded_v1'];

/** What the sources last told: by row its signature, and the sources that have answered at least once. */
export interface SourceMemory {
  signatures: Record<string, string>;
  seededSources: Record<string, true>;
}

interface NotificationFeedState extends SourceMemory {
  ownerKey: string;
  /** Newest first. */
  items: WorkerNotification[];
  /** News of the sources that the phone's tray has not shown yet. */
  unposted: string[];
}

type Scope = NotificationScope | null;
/** Answers, and gives the state to store where it changed. */
type Operation<Answer> = (state: NotificationFeedState) => [answer: Answer, changed?: NotificationFeedState];

const inTurn = createChain();

const recordOr = <T extends object>(value: unknown, otherwise: T): T => (isRecord(value) ? (value as T) : otherwise);

/** As it was last read or written. Nobody else writes it. */
let held: NotificationFeedState | null = null;

/** Rejects when the phone cannot be read: a feed that is only out of reach must not be replaced by an empty one. */
async function readState(ownerKey: string): Promise<NotificationFeedState> {
  if (held?.ownerKey === ownerKey) return held;
  const text = await mmkvStorage.getItem(STATE_KEY);
  const stored: unknown = attempt(() => JSON.parse(text ?? 'null'));
  const own = isRecord(stored) && stored.ownerKey === ownerKey ? stored : {};
  held = {
    ownerKey,
    items: Array.isArray(own.items) ? own.items.slice(0, MAX_NOTIFICATIONS) : [],
    signatures: recordOr(own.signatures, {}),
    seededSources: recordOr(own.seededSources, {}),
    unposted: Array.isArray(own.unposted) ? own.unposted : [],
  };
  return held;
}

/** Runs for the scope's owner alone, and answers `otherwise` as soon as that worker has left. */
function access<Answer>(scope: Scope, otherwise: Answer, operate: Operation<Answer>): Promise<Answer> {
  return inTurn(async () => {
    try {
      if (!isNotificationScopeCurrent(scope)) return otherwise;
      const state = await readState(scope.ownerKey);
      if (!isNotificationScopeCurrent(scope)) return otherwise;
      const [answer, changed] = operate(state);
      if (changed) {
        for (const key of LEGACY_KEYS) await mmkvStorage.removeItem(key);
        if (!isNotificationScopeCurrent(scope)) return otherwise;
        // A write that fails may have been made all the same.
        held = null;
        await mmkvStorage.setItem(STATE_KEY, JSON.stringify(changed));
        held = changed;
      }
      return isNotificationScopeCurrent(scope) ? answer : otherwise;
    } catch {
      return otherwise;
    }
  });
}

/** The items that the feed does not hold yet, stamped, and the feed with them. */
function withNew(items: readonly WorkerNotification[], offered: readonly NewNotification[]) {
  const known = new Set(items.map(({ id }) => id));
  const added: WorkerNotification[] = [];
  for (const item of offered) {
    if (known.has(item.id)) continue;
    known.add(item.id);
    added.push({ ...item, createdAt: phoneTime.now(), read: false });
  }
  return { added, items: [...added, ...items].slice(0, MAX_NOTIFICATIONS) };
}

/** What the worker has already read needs no notice. */
const unpostedOf = ({ items, unposted }: NotificationFeedState) =>
  items.filter(({ id, read }) => !read && unposted.includes(id));

/** The worker's own list of notifications on this phone. Only `clearAll` can reject. */
export const notificationFeed = {
  listNotifications: (scope: Scope = captureNotificationScope()) => access(scope, [], ({ items }) => [items]),

  /** Answers the items that were new. */
  appendNotifications: (offered: readonly NewNotification[], scope: Scope = captureNotificationScope()) =>
    access<WorkerNotification[]>(scope, [], (state) => {
      const { added, items } = withNew(state.items, offered);
      return [added, added.length > 0 ? { ...state, items } : undefined];
    }),

  /**
   * Brings in what the sources tell, and answers the items that were new. The news and the memory of having told them
   * are one write: a process that is killed between two would lose the news, or tell them again.
   */
  absorb: (
    derive: (
      memory: Pick<NotificationFeedState, keyof SourceMemory | 'items'>,
    ) => SourceMemory & { notifications: readonly NewNotification[] },
    scope: Scope = captureNotificationScope(),
  ) =>
    access<WorkerNotification[]>(scope, [], (state) => {
      const { notifications, signatures, seededSources } = derive(state);
      const { added, items } = withNew(state.items, notifications);
      const unposted = [...state.unposted, ...added.map(({ id }) => id)];
      const next = { ...state, items, signatures, seededSources, unposted };
      return [added, JSON.stringify(next) === JSON.stringify(state) ? undefined : next];
    }),

  /** Of what `absorb` brought in. */
  listUnposted: (scope: Scope = captureNotificationScope()) => access(scope, [], (state) => [unpostedOf(state)]),

  confirmPosted: (posted: readonly WorkerNotification[], scope: Scope = captureNotificationScope()) =>
    access(scope, undefined, (state) => {
      const waiting = unpostedOf(state).filter(({ id }) => !posted.some((item) => item.id === id));
      return [undefined, { ...state, unposted: waiting.map(({ id }) => id) }];
    }),

  markRead: (id: string, scope: Scope = captureNotificationScope()) =>
    access(scope, undefined, (state) => {
      const isMeant = (item: WorkerNotification) => item.id === id && !item.read;
      if (!state.items.some(isMeant)) return [undefined];
      return [
        undefined,
        { ...state, items: state.items.map((item) => (isMeant(item) ? { ...item, read: true } : item)) },
      ];
    }),

  markAllRead: (scope: Scope = captureNotificationScope()) =>
    access(scope, undefined, (state) => {
      if (state.items.every(({ read }) => read)) return [undefined];
      return [undefined, { ...state, items: state.items.map((item) => ({ ...item, read: true })) }];
    }),

  unreadCount: () => access(captureNotificationScope(), 0, ({ items }) => [items.filter(({ read }) => !read).length]),

  /** For the end of a session: its worker's notifications are no business of the next one. */
  clearAll(): Promise<void> {
    revokeNotificationScope();
    return inTurn(async () => {
      held = null;
      for (const key of [STATE_KEY, ...LEGACY_KEYS]) await mmkvStorage.removeItem(key);
    });
  },
};
