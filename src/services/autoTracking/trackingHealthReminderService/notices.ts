import { copy, mobileLanguageReady } from '@/i18n';
import { resolveAttendancePrivacyEligibility } from '@/services/attendanceCore/privacyPolicy';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { noticeData, postNotice } from '@/services/notifications/post';
import { readSignedInWorker } from '@/store/signedIn';
import {
  buildTrackingHealthBody,
  buildTrackingHealthTitle,
  cancelScheduledNotificationsByType,
  getNotifications,
  NOTIFICATION_CHANNELS,
  typeOf,
} from '@/utils/notifications';
import { officeTime } from '@/utils/time';
import { getTrackingRunbookUrlsForCodes } from '@/utils/trackingHealthHelp';
import { classifyTrackingHealthTriage } from '@/utils/trackingHealthTriage';

/** Each has one place in the tray: there the next ringing takes that of the one before. */
const ISSUE_TYPE = 'tracking_health_issue';
const REMINDER_TYPE = 'tracking_health_reminder';
const REMINDER_SECONDS = 1_800;

/** By what the office has published now: a core that may not look takes him for off duty at any hour. */
export function isOnDuty(): boolean {
  const owner = readSignedInWorker();
  const { privacyPolicy, privacyDutyStop: dutyStop } = pontajModeService.getConfig();
  const request = owner && { ...owner, at: officeTime.now(), dutyStop };
  return request !== null && resolveAttendancePrivacyEligibility(privacyPolicy, request).allowed;
}

export async function tellOfIssues(issues: readonly string[]): Promise<void> {
  await mobileLanguageReady;
  await postNotice(ISSUE_TYPE, {
    title: buildTrackingHealthTitle(issues),
    body: buildTrackingHealthBody(issues),
    sound: true,
    categoryIdentifier: 'tracking',
    priority: 'max',
    data: {
      issues,
      runbookUrls: getTrackingRunbookUrlsForCodes(issues),
      triage: classifyTrackingHealthTriage(issues),
    },
  });
}

/**
 * Every half hour until it is cancelled. A reminder that is under way keeps its time. In the evening none begins: it would
 * ring all night.
 */
export async function remindOfIssues(): Promise<void> {
  if (!isOnDuty()) return;
  await mobileLanguageReady;
  const service = getNotifications();
  if (!service || (await service.scheduled()).some((notification) => typeOf(notification) === REMINDER_TYPE)) return;
  await service.post({
    identifier: REMINDER_TYPE,
    channelId: NOTIFICATION_CHANNELS.tracking,
    content: {
      title: copy('Orvanta are nevoie de tine'),
      body: copy('Orvanta nu mai rulează corect. Deschide aplicația ca să-l repornim.'),
      sound: true,
      categoryIdentifier: 'tracking',
      data: noticeData(REMINDER_TYPE),
    },
    trigger: { type: 'interval', seconds: REMINDER_SECONDS, repeats: true },
  });
}

export async function forgetIssues(): Promise<void> {
  await cancelScheduledNotificationsByType(REMINDER_TYPE);
  for (const identifier of [ISSUE_TYPE, REMINDER_TYPE]) await getNotifications()?.dismiss(identifier);
}
