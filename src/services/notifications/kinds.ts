import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { addDaysToKey } from '@/utils/romaniaDay';
import { isFeedRoute, type WorkerNotification } from './types';

export const DUTY_BOUNDARY_TYPE = 'attendance_duty_boundary';

export type RouteParams = Record<string, string>;

export interface Destination {
  pathname: string;
  params?: RouteParams;
}

/** What a notice is held against. */
export interface Facts {
  isCheckedIn(): Promise<boolean>;
  /** As the native core has it, which still watches whoever has signed out in the middle of a visit. */
  isWatchedAtWork(): Promise<boolean>;
  /** Whether he has said that he goes on after his hours. */
  isGoingOn(): Promise<boolean>;
  now(): number;
  today(): string;
  /** Whether the office has still to decide about this record. */
  isInReview(recordId: unknown): Promise<boolean>;
  isRead(notificationId: unknown): Promise<boolean>;
  /** Whether the worker may see this item of his feed, and it is one of the newest that he has not read. */
  isNewest(notificationId: unknown): Promise<boolean>;
  /** Whether a check-out that no queue would take still waits on the phone. */
  isCheckOutKept(recordId: unknown): Promise<boolean>;
  /** Whether hours wait to be sent. */
  isAttendanceWaiting(): boolean;
  isStorageFailing(): boolean;
  sessionExpiresAt(): number | null;
}

interface NoticeKind {
  /** It stays when its worker signs out. All others go with him. */
  outlivesSignOut?: true;
  /** Its buttons are answered by whoever posts it, and lead nowhere. */
  hasButtons?: true;
  /** It goes as soon as it is not. Without this, whoever posts it also removes it. */
  isTrue?(data: PlainRecord, facts: Facts): boolean | Promise<boolean>;
  leadsTo(data: PlainRecord): Destination | null;
}

const MAX_SUBJECT_ID = 180;
const MAX_PARAMS = 20;
const MAX_PARAM_NAME = 80;
const MAX_PARAM = 500;

const clip = (text: string) => text.slice(0, MAX_PARAM);

/** Route parameters out of a message from outside: a few short texts, whatever was sent. */
function safeParams(params: unknown): RouteParams | undefined {
  if (!isRecord(params)) return undefined;
  const usable = Object.entries(params).filter(
    ([name, value]) => name.length <= MAX_PARAM_NAME && ['string', 'number', 'boolean'].includes(typeof value),
  );
  return Object.fromEntries(usable.slice(0, MAX_PARAMS).map(([name, value]) => [name, clip(String(value))]));
}

const opens = (pathname: string) => () => ({ pathname });
const toAttendance = opens('/(tabs)/pontaj');
const toPermissions = opens('/permissions-setup');
const toHome = opens('/');
const toSafety = opens('/siguranta');

const UNTIL_HE_IS_IN: NoticeKind = {
  isTrue: async (_, { isCheckedIn }) => !(await isCheckedIn()),
  leadsTo: toAttendance,
};
/** It tells what has happened, or what comes. */
const OF_ITS_DAY: NoticeKind = { isTrue: ({ day }, { today }) => String(day) >= today(), leadsTo: toAttendance };
const WHILE_HE_IS_IN: NoticeKind = { isTrue: (_, { isCheckedIn }) => isCheckedIn(), leadsTo: toAttendance };
/** There each item can be read whole. */
const toFeed = opens('/notificari');

/** What a notice tells of the item of the feed that it stands for. */
export function dataOfFeedItem({ id, type, route, params, receiptTarget }: WorkerNotification) {
  return {
    route: route ?? null,
    params: params ?? null,
    notifType: type,
    notificationId: id,
    receiptKind: receiptTarget?.kind ?? null,
    messageId: receiptTarget?.messageId ?? null,
    threadId: (receiptTarget?.kind === 'mobile_agent_message' && receiptTarget.threadId) || null,
    commandId: receiptTarget?.commandId ?? null,
  };
}

/** The screen of a feed item, by its own route or by the message that it stands for. */
export function screenOfFeedItem(data: PlainRecord): Destination {
  const pathname = trimmedOrNull(data.route);
  if (pathname) return isFeedRoute(pathname) ? { pathname, params: safeParams(data.params) } : toFeed();
  const [messageId, threadId] = [trimmedOrNull(data.messageId), trimmedOrNull(data.threadId)];
  if (trimmedOrNull(data.receiptKind) !== 'mobile_agent_message' || !messageId) return toFeed();
  return {
    pathname: '/conversatie',
    params: { messageId: clip(messageId), ...(threadId && { threadId: clip(threadId) }) },
  };
}

const FEED_ITEM: NoticeKind = {
  isTrue: ({ notificationId }, { isNewest }) => isNewest(notificationId),
  leadsTo: (data) =>
    trimmedOrNull(data.notifType) && trimmedOrNull(data.notificationId) ? screenOfFeedItem(data) : null,
};

const ALERT_SCREENS: Readonly<Record<string, string>> = {
  task: '/teren-detaliu',
  issue: '/teren-detaliu',
  equipment: '/teren-detaliu',
  materials: '/materiale',
};

function screenOfAlert(data: PlainRecord): Destination | null {
  const [subjectType, subjectId] = [trimmedOrNull(data.subjectType) ?? '', trimmedOrNull(data.subjectId)];
  const pathname = Object.hasOwn(ALERT_SCREENS, subjectType) && ALERT_SCREENS[subjectType];
  if (!pathname || !subjectId || subjectId.length > MAX_SUBJECT_ID) return FEED_ITEM.leadsTo(data);
  return subjectType === 'materials' ? { pathname } : { pathname, params: { subjectType, subjectId } };
}

/** Every kind of notice, by its type or by what its type begins with: until when it is true, and where it leads. */
export const NOTICE_KINDS = {
  // An earlier version did not write down whose they were.
  'worker_notif:': { ...FEED_ITEM, leadsTo: (data) => (data.feedOwnerKey ? FEED_ITEM.leadsTo(data) : toFeed()) },
  // It concerns him also once his session has ended.
  'field_alert:': {
    isTrue: async ({ notificationId }, { isRead }) => !(await isRead(notificationId)),
    leadsTo: screenOfAlert,
  },
  attendance_needs_review: {
    isTrue: ({ recordId }, { isInReview }) => isInReview(recordId),
    leadsTo: opens('/attendance-review'),
  },
  /** On a phone without the ledger, which sends it again by itself. */
  checkout_needs_review: {
    isTrue: ({ recordId }, { isCheckOutKept }) => isCheckOutKept(recordId),
    leadsTo: toAttendance,
  },
  attendance_ended_by_office: UNTIL_HE_IS_IN,
  attendance_left_elsewhere: UNTIL_HE_IS_IN,
  schedule_change: OF_ITS_DAY,
  schedule_alarm: { isTrue: ({ day }, { today }) => String(day) > today(), leadsTo: toAttendance },
  schedule_auto_checkin: {
    // One that comes each week is planned without a day. A night shift's is true on two.
    isTrue: async ({ lastDay, isOfOneDay, shownOn }, { today, isCheckedIn }) =>
      String(lastDay ?? (shownOn ? addDaysToKey(String(shownOn), isOfOneDay ? 0 : 1) : today())) >= today() &&
      !(await isCheckedIn()),
    leadsTo: toAttendance,
  },
  schedule_auto_checkout: WHILE_HE_IS_IN,
  // Whoever signs out in the middle of a visit is still at work.
  [DUTY_BOUNDARY_TYPE]: {
    outlivesSignOut: true,
    isTrue: async ({ phase, until }, { now, isWatchedAtWork, isGoingOn }) =>
      !(Number(until) <= now()) && (await isWatchedAtWork()) && (phase === 'maximum_cutoff' || !(await isGoingOn())),
    leadsTo: toAttendance,
  },
  geofence_check_in: { ...UNTIL_HE_IS_IN, hasButtons: true },
  geofence_check_out: { ...WHILE_HE_IS_IN, hasButtons: true },
  geofence_site_transition: { ...WHILE_HE_IS_IN, hasButtons: true },
  geofence_info: {
    isTrue: async ({ isArrival }, { isCheckedIn }) => (await isCheckedIn()) !== isArrival,
    leadsTo: toAttendance,
  },
  check_in_confirm: OF_ITS_DAY,
  check_out_confirm: OF_ITS_DAY,
  working_hours_block: UNTIL_HE_IS_IN,
  clock_drift_block: UNTIL_HE_IS_IN,
  pontaj_mode_notice: OF_ITS_DAY,
  tracking_health_issue: { leadsTo: toPermissions },
  tracking_health_reminder: { leadsTo: toPermissions },
  // Of earlier versions.
  gps_disabled: { leadsTo: toPermissions },
  storage_failure: { outlivesSignOut: true, isTrue: (_, { isStorageFailing }) => isStorageFailing(), leadsTo: toHome },
  token_expiry_warning: {
    isTrue: ({ expiresAt }, { sessionExpiresAt }) => expiresAt === sessionExpiresAt(),
    leadsTo: toHome,
  },
  // The office's push to a phone of which it hears nothing.
  sync_failure: { isTrue: (_, { isAttendanceWaiting }) => isAttendanceWaiting(), leadsTo: toAttendance },
  fall_detected: { leadsTo: toSafety },
  manual_sos: { leadsTo: toSafety },
  alert_escalated: { leadsTo: toSafety },
  alert_acknowledged: { leadsTo: toSafety },
} satisfies Record<string, NoticeKind>;

export type NoticeType = Exclude<keyof typeof NOTICE_KINDS, `${string}:`> | `worker_notif:${string}`;

/** A push may name an item of the feed under any type. Null for what this application did not post, and does not know. */
export function kindOf(data: PlainRecord): NoticeKind | null {
  const name = /^[^:]*:?/.exec(trimmedOrNull(data.type) ?? '')![0];
  if (Object.hasOwn(NOTICE_KINDS, name)) return NOTICE_KINDS[name as keyof typeof NOTICE_KINDS];
  return FEED_ITEM.leadsTo(data) && FEED_ITEM;
}
