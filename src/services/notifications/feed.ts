import { mmkvStorage } from '@/database/mmkvStorage';
import type { CompleteSessionOwner } from '@/store/authStore';
import {
  type CompleteSession,
  captureCompleteSession,
  hasUsableSession,
  isSameSignIn,
  type SignIn,
} from '@/store/signedIn';
import { createChain } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { givesWay, type NewNotification, type WorkerNotification } from './types';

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

type Owner = CompleteSession | null;
/** Answers, and gives the state to store where it changed. */
type Operation<Answer> = (state: NotificationFeedState) => [answer: Answer, changed?: NotificationFeedState];

const inTurn = createChain();

/** Has signed out, although the session store may hold him for a moment longer. */
let left: SignIn | null = null;

/** Whose notifications may be told and shown now. Captured before the first wait of a step, and asked about after each. */
export function captureFeedOwner(): Owner {
  const session = hasUsableSession() ? captureCompleteSession() : null;
  return isSameSignIn(session, left) ? null : session;
}

export const isFeedOwner = (session: SignIn | null): session is CompleteSession =>
  isSameSignIn(session, captureFeedOwner());

/** As it is stored with the feed, and with each notice. */
export const feedOwnerKey = ({ companyId, workerId }: CompleteSessionOwner) => JSON.stringify([companyId, workerId]);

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

/** Runs for this worker alone, and answers `otherwise` as soon as he has left. */
function access<Answer>(owner: Owner, otherwise: Answer, operate: Operation<Answer>): Promise<Answer> {
  return inTurn(async () => {
    try {
      if (!isFeedOwner(owner)) return otherwise;
      const state = await readState(feedOwnerKey(owner));
      if (!isFeedOwner(owner)) return otherwise;
      const [answer, changed] = operate(state);
      if (changed) {
        for (const key of LEGACY_KEYS) await mmkvStorage.removeItem(key);
        if (!isFeedOwner(owner)) return otherwise;
        // A write that fails may have been made all the same.
        held = null;
        await mmkvStorage.setItem(STATE_KEY, JSON.stringify(changed));
        held = changed;
      }
      return isFeedOwner(owner) ? answer : otherwise;
    } catch {
      return otherwise;
    }
  });
}

/** A day with a lunch has two visits, and the office approves both at once. */
const isSameApproval = (one: NewNotification, other: NewNotification) =>
  one.type === 'pontaj_approved' && other.type === one.type && other.title === one.title && other.body === one.body;

/** The items that the feed does not hold yet, stamped, and the feed with them. */
function withNew(items: readonly WorkerNotification[], offered: readonly NewNotification[]) {
  const added: WorkerNotification[] = [];
  for (const item of offered) {
    if ([...added, ...items].some((known) => known.id === item.id || givesWay(item, known))) continue;
    if (added.some((known) => isSameApproval(known, item))) continue;
    added.push({ ...item, createdAt: phoneTime.now(), read: false });
  }
  const kept = items.filter((item) => !added.some((news) => givesWay(item, news)));
  return { added, items: [...added, ...kept].slice(0, MAX_NOTIFICATIONS) };
}

/** Android drops what comes beyond some 24 notices of an application, also what asks the worker to act. */
const MOST_IN_TRAY = 15;

/** Of the unread news the newest. The list keeps all. */
export const newsForTray = (items: readonly WorkerNotification[]) =>
  items.filter(({ read }) => !read).slice(0, MOST_IN_TRAY);

/** What the worker has already read needs no notice. */
const unpostedOf = ({ items, unposted }: NotificationFeedState) =>
  items.filter(({ id, read }) => !read && unposted.includes(id));

/** The worker's own list of notifications on this phone. Only `clearAll` can reject. */
export const notificationFeed = {
  listNotifications: (owner: Owner = captureFeedOwner()) => access(owner, [], ({ items }) => [items]),

  /** Whether the office has ever told what there is: before, an empty feed says nothing. */
  wasFed: (owner: Owner) => access(owner, false, ({ seededSources }) => [Object.keys(seededSources).length > 0]),

  /** Answers the items that were new. */
  appendNotifications: (offered: readonly NewNotification[], owner: Owner = captureFeedOwner()) =>
    access<WorkerNotification[]>(owner, [], (state) => {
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
    owner: Owner = captureFeedOwner(),
  ) =>
    access<WorkerNotification[]>(owner, [], (state) => {
      const { notifications, signatures, seededSources } = derive(state);
      const { added, items } = withNew(state.items, notifications);
      const unposted = [...state.unposted, ...added.map(({ id }) => id)];
      const next = { ...state, items, signatures, seededSources, unposted };
      return [added, JSON.stringify(next) === JSON.stringify(state) ? undefined : next];
    }),

  /** Of what `absorb` brought in. */
  listUnposted: (owner: Owner = captureFeedOwner()) => access(owner, [], (state) => [unpostedOf(state)]),

  confirmPosted: (posted: readonly WorkerNotification[], owner: Owner = captureFeedOwner()) =>
    access(owner, undefined, (state) => {
      const waiting = unpostedOf(state).filter(({ id }) => !posted.some((item) => item.id === id));
      return [undefined, { ...state, unposted: waiting.map(({ id }) => id) }];
    }),

  markRead: (id: string, owner: Owner = captureFeedOwner()) =>
    access(owner, undefined, (state) => {
      const isMeant = (item: WorkerNotification) => item.id === id && !item.read;
      if (!state.items.some(isMeant)) return [undefined];
      return [
        undefined,
        { ...state, items: state.items.map((item) => (isMeant(item) ? { ...item, read: true } : item)) },
      ];
    }),

  markAllRead: (owner: Owner = captureFeedOwner()) =>
    access(owner, undefined, (state) => {
      if (state.items.every(({ read }) => read)) return [undefined];
      return [undefined, { ...state, items: state.items.map((item) => ({ ...item, read: true })) }];
    }),

  confirmReadTold: (announcementId: string, owner: Owner) =>
    access(owner, undefined, (state) => {
      const isMeant = ({ receiptTarget, isReadTold }: WorkerNotification) =>
        receiptTarget?.kind === 'worker_announcement' && receiptTarget.messageId === announcementId && !isReadTold;
      if (!state.items.some(isMeant)) return [undefined];
      const items = state.items.map((item) => (isMeant(item) ? { ...item, isReadTold: true } : item));
      return [undefined, { ...state, items }];
    }),

  unreadCount: () => access(captureFeedOwner(), 0, ({ items }) => [items.filter(({ read }) => !read).length]),

  /** For the end of a session: its worker's notifications are no business of the next one. */
  clearAll(): Promise<void> {
    left = captureFeedOwner() ?? left;
    return inTurn(async () => {
      held = null;
      for (const key of [STATE_KEY, ...LEGACY_KEYS]) await mmkvStorage.removeItem(key);
    });
  },
};
