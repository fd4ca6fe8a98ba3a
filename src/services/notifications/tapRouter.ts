import type { NotificationTap } from '#platform/notifications';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { kindOf, type RouteParams } from './kinds';

/** What the present session allows. */
export interface NotificationResponseContext {
  /** Of the worker who is signed in. */
  ownerKey?: string;
  isCurrent?(): boolean;
  markRead(notificationId: string): unknown;
  recordOpened(data: PlainRecord): unknown;
  navigate(pathname: string, params?: RouteParams): unknown;
}

export interface NotificationResponseOutcome {
  handled: boolean;
  /** It had been acted on before. */
  deduplicated: boolean;
}

const MAX_HANDLED = 100;

const NOT_HANDLED = { handled: false, deduplicated: false };
const HANDLED = { handled: true, deduplicated: false };
const DEDUPLICATED = { handled: true, deduplicated: true };

/** Of the taps that were acted on, the oldest first. */
const handledTaps = new Set<string>();

function isFirstTime(key: string): boolean {
  if (handledTaps.has(key)) return false;
  handledTaps.add(key);
  if (handledTaps.size > MAX_HANDLED) handledTaps.delete(handledTaps.values().next().value!);
  return true;
}

export function forgetHandledTaps(): void {
  handledTaps.clear();
}

/** Takes the worker where a tapped notice points, once, and never to what belongs to somebody else. */
export async function handleKestraneNotificationResponse(
  { notification, actionIdentifier }: NotificationTap,
  context: NotificationResponseContext,
): Promise<NotificationResponseOutcome> {
  if (context.isCurrent?.() === false) return NOT_HANDLED;
  const data = isRecord(notification.content.data) ? notification.content.data : {};
  const kind = kindOf(data);
  const action = trimmedOrNull(actionIdentifier) ?? 'default';
  if (kind?.hasButtons && action !== 'default') return NOT_HANDLED;
  const destination = kind?.leadsTo(data);
  const { ownerKey } = context;
  const { identifier, deliveredAt } = notification;
  const [feedOwnerKey, notificationId, subjectId] = [data.feedOwnerKey, data.notificationId, data.subjectId].map(
    trimmedOrNull,
  );
  const isOfFeed = feedOwnerKey || trimmedOrNull(data.type)?.startsWith('worker_notif:');
  // Without a name nothing would tell its second tap from the first.
  const isNamed = trimmedOrNull(identifier) || notificationId || subjectId;
  if (!destination || !isNamed || (isOfFeed && !ownerKey)) return NOT_HANDLED;
  if (feedOwnerKey && feedOwnerKey !== ownerKey) return HANDLED;

  // A notice that repeats keeps its identifier: only its time tells one ringing from the next.
  if (!isFirstTime(JSON.stringify([ownerKey, identifier, notificationId, action, deliveredAt]))) return DEDUPLICATED;

  context.navigate(destination.pathname, destination.params);
  // Nobody knows whose news it was.
  if (isOfFeed && !feedOwnerKey) return HANDLED;
  // He reads already: who is told of it may be long in answering.
  if (notificationId) {
    void Promise.allSettled([
      (async () => context.markRead(notificationId))(),
      (async () => context.recordOpened(data))(),
    ]);
  }
  return HANDLED;
}
