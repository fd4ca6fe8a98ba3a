import type { NotificationTap } from '#platform/notifications';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { isFeedRoute } from './types';

export const DUTY_BOUNDARY_TYPE = 'attendance_duty_boundary';

export type RouteParams = Record<string, string>;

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

/** A tapped notice as its rules see it. */
interface Tapped {
  type: string;
  data: PlainRecord;
  identifier: string | null;
  action: string;
  /** A notice that repeats keeps its identifier: only this tells one ringing from the next. */
  deliveredAt: number | null;
  ownerKey?: string;
}

interface Rule {
  isFor(tapped: Tapped): boolean;
  /** Of one tap, however often it is reported; null for a tap that cannot be told from others. */
  keyOf(tapped: Tapped): string | null;
  pathname: string;
  paramsOf?(tapped: Tapped): RouteParams;
}

const MAX_HANDLED = 100;
const MAX_SUBJECT_ID = 180;
const MAX_PARAMS = 20;
const MAX_PARAM_NAME = 80;
const MAX_PARAM = 500;

const NOT_HANDLED = { handled: false, deduplicated: false };
const HANDLED = { handled: true, deduplicated: false };
const DEDUPLICATED = { handled: true, deduplicated: true };

const isFeedNotice = ({ type }: Tapped) => type.startsWith('worker_notif:');

const subjectOf = ({ data }: Tapped) => ({
  subjectType: trimmedOrNull(data.subjectType),
  subjectId: trimmedOrNull(data.subjectId),
});

const isAlertAbout =
  (...subjectTypes: string[]) =>
  (tapped: Tapped) => {
    const { subjectType, subjectId } = subjectOf(tapped);
    const isKnown = subjectType !== null && subjectTypes.includes(subjectType);
    return tapped.type.startsWith('field_alert:') && isKnown && !!subjectId && subjectId.length <= MAX_SUBJECT_ID;
  };

const alertKey = (tapped: Tapped) =>
  `${tapped.identifier ?? tapped.type}:${subjectOf(tapped).subjectId}:${tapped.action}:${tapped.deliveredAt}`;

/** Notices that open a fixed screen and confirm nothing. The first rule that fits decides. */
const RULES: readonly Rule[] = [
  {
    // Of a version that did not write down whose notice it was.
    isFor: (tapped) => isFeedNotice(tapped) && !trimmedOrNull(tapped.data.feedOwnerKey),
    keyOf: ({ identifier, ownerKey }) => identifier && JSON.stringify(['legacy-local', ownerKey, identifier]),
    pathname: '/notificari',
  },
  {
    isFor: ({ data }) => data.type === DUTY_BOUNDARY_TYPE,
    keyOf: ({ identifier, deliveredAt }) => identifier && `attendance-duty:${identifier}:${deliveredAt}`,
    pathname: '/(tabs)/pontaj',
  },
  {
    isFor: ({ data }) => data.type === 'tracking_health_issue' || data.type === 'tracking_health_reminder',
    keyOf: ({ identifier, action, deliveredAt }) =>
      identifier && `tracking-health:${identifier}:${action}:${deliveredAt}`,
    pathname: '/permissions-setup',
  },
  {
    isFor: isAlertAbout('task', 'issue', 'equipment'),
    keyOf: alertKey,
    pathname: '/teren-detaliu',
    paramsOf: ({ data }) => ({
      subjectType: String(data.subjectType).trim(),
      subjectId: String(data.subjectId).trim(),
    }),
  },
  { isFor: isAlertAbout('materials'), keyOf: alertKey, pathname: '/materiale' },
];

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

/** Route parameters out of a message from outside: a few short texts, whatever was sent. */
export function safeParams(params: unknown): RouteParams | undefined {
  if (!isRecord(params)) return undefined;
  const usable = Object.entries(params).filter(
    ([name, value]) => name.length <= MAX_PARAM_NAME && ['string', 'number', 'boolean'].includes(typeof value),
  );
  return Object.fromEntries(usable.slice(0, MAX_PARAMS).map(([name, value]) => [name, clip(String(value))]));
}

const clip = (text: string) => text.slice(0, MAX_PARAM);

/** The screen of a feed item, by its own route or by the message that it stands for. */
function destinationOf(data: PlainRecord): { pathname: string; params?: RouteParams } | null {
  const pathname = trimmedOrNull(data.route);
  if (pathname) return isFeedRoute(pathname) ? { pathname, params: safeParams(data.params) } : null;
  const [messageId, threadId] = [trimmedOrNull(data.messageId), trimmedOrNull(data.threadId)];
  if (trimmedOrNull(data.receiptKind) !== 'mobile_agent_message' || !messageId) return null;
  return {
    pathname: '/conversatie',
    params: { messageId: clip(messageId), ...(threadId && { threadId: clip(threadId) }) },
  };
}

function openFeedItem(tapped: Tapped, context: NotificationResponseContext): NotificationResponseOutcome {
  const { data, identifier, action, deliveredAt, ownerKey } = tapped;
  const notificationId = trimmedOrNull(data.notificationId);
  if (!trimmedOrNull(data.notifType) || !notificationId) return NOT_HANDLED;
  const key = JSON.stringify([ownerKey ?? null, identifier ?? notificationId, notificationId, action, deliveredAt]);
  if (!isFirstTime(key)) return DEDUPLICATED;

  const destination = destinationOf(data);
  if (destination) context.navigate(destination.pathname, destination.params);
  // He reads already: who is told of it may be long in answering.
  void Promise.allSettled([
    (async () => context.markRead(notificationId))(),
    (async () => context.recordOpened(data))(),
  ]);
  return HANDLED;
}

/** Takes the worker where a tapped notice points, once, and never to what belongs to somebody else. */
export async function handleKestraneNotificationResponse(
  { notification, actionIdentifier }: NotificationTap,
  context: NotificationResponseContext,
): Promise<NotificationResponseOutcome> {
  if (context.isCurrent?.() === false) return NOT_HANDLED;
  const data = isRecord(notification.content.data) ? notification.content.data : {};
  const { ownerKey } = context;
  const tapped: Tapped = {
    type: trimmedOrNull(data.type) ?? '',
    data,
    identifier: trimmedOrNull(notification.identifier),
    action: trimmedOrNull(actionIdentifier) ?? 'default',
    deliveredAt: notification.deliveredAt,
    ownerKey,
  };

  const feedOwnerKey = trimmedOrNull(data.feedOwnerKey);
  if (!ownerKey && (feedOwnerKey || isFeedNotice(tapped))) return NOT_HANDLED;
  if (feedOwnerKey && feedOwnerKey !== ownerKey) return HANDLED;

  const rule = RULES.find(({ isFor }) => isFor(tapped));
  if (!rule) return openFeedItem(tapped, context);
  const key = rule.keyOf(tapped);
  if (!key) return NOT_HANDLED;
  if (!isFirstTime(key)) return DEDUPLICATED;
  context.navigate(rule.pathname, rule.paramsOf?.(tapped));
  return HANDLED;
}
