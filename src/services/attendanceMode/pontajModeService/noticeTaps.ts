/*
 * Turns taps on the buttons of geofence notices into check-ins, check-outs and transitions between
 * sites. Each tap goes through `take`, which looks up an action by notice type and button and
 * starts it without waiting for its end. Check-in answers go to the pending suggestion, while the
 * others use the open session and the data in the notice. The service starts listening after
 * attendance and suggestion are restored, so that a tap does not meet a state that is still empty.
 */
import type { NotificationTap } from '#platform/notifications';
import { followTaps } from '@/services/notifications/followTaps';
import { trimmedOrNull } from '@/utils/plainData';
import { isWaitOver, phoneTime } from '@/utils/time';
import type { WorkerAttendance } from './attendance';
import { type CheckInSuggestion, SUGGESTION_LIFE_MS } from './checkInSuggestion';
import type { WorkerConfiguration } from './configuration';
import { getCurrentForegroundLocation, locationText } from './foregroundLocation';

/** Does what the worker answered to a notice of the geofence rules. */
export class NoticeTaps {
  private stop: (() => void) | null = null;
  /** On a real phone the tap that started the application can also arrive as a tap of its own. */
  private lastTap = '';

  constructor(
    private readonly configuration: WorkerConfiguration,
    private readonly attendance: WorkerAttendance,
    private readonly suggestion: CheckInSuggestion,
  ) {}

  /**
   * Call `release` before listening again: `stop` holds one subscription, and a second call would
   * overwrite the way to end the first.
   */
  listen(): void {
    this.stop = followTaps((tap) => this.take(tap));
  }

  release(): void {
    this.stop?.();
    this.stop = null;
  }

  /** True for an answer to one of these notices. */
  private take(tap: NotificationTap): boolean {
    const answer = this.answerTo(tap);
    if (!answer) return false;
    const { identifier, deliveredAt } = tap.notification;
    // The delivery time is part of the name because later notices of the same type can reuse the
    // identifier.
    const name = `${identifier}|${deliveredAt}|${tap.actionIdentifier}`;
    // Without a delivery time two taps cannot be told apart, so each is acted on. A repeated tap
    // is skipped but still reported as handled.
    if (deliveredAt === null || name !== this.lastTap) {
      this.lastTap = name;
      answer().catch(() => undefined);
    }
    return true;
  }

  private answerTo(tap: NotificationTap): (() => Promise<unknown>) | undefined {
    const { data } = tap.notification.content;
    // The notice may have waited since another worker had the phone: it speaks of his visit.
    if ((data?.workerId ?? this.configuration.workerId) !== this.configuration.workerId) return undefined;
    const answers: Record<string, () => Promise<unknown>> = {
      'geofence_check_in confirm': () => this.suggestion.confirm(),
      'geofence_check_in dismiss': () => this.suggestion.dismiss(),
      'geofence_check_out confirm': () =>
        this.attendance.performCheckOut({ auto: true, location: trimmedOrNull(data?.location) }),
      'geofence_site_transition confirm': () => this.confirmTransition(tap),
    };
    // A check-out notice with the confirm button gives 'geofence_check_out confirm'. Dismissing a
    // check-out or a transition has no entry, so `take` answers false.
    return answers[`${data?.type} ${tap.actionIdentifier}`];
  }

  private async confirmTransition({ notification }: NotificationTap): Promise<void> {
    const projectId = trimmedOrNull(notification.content.data?.projectId);
    const { session } = this.attendance;
    // A transition needs an open visit at another project, so a late tap after a check-out or
    // after the move does nothing.
    if (!projectId || !session || session.projectId === projectId) return;
    const since = notification.deliveredAt ?? phoneTime.now();
    // The place in the notice counts as long as a suggestion lives. After that the worker may be
    // elsewhere, so his present position is read instead, and without one there is no transition.
    const isOld = isWaitOver({ since, lengthMs: SUGGESTION_LIFE_MS });
    const offered = isOld ? null : trimmedOrNull(notification.content.data?.location);
    const location = offered ?? (await this.presentLocation());
    if (location) await this.attendance.moveTo(projectId, location);
  }

  private async presentLocation(): Promise<string | null> {
    const position = await getCurrentForegroundLocation(this.configuration.workerId);
    return position && locationText(position);
  }
}
