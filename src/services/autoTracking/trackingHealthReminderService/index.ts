import { appState } from '#platform/appState';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { isHealthUnknown } from '@/services/attendanceCore/blockedState';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { checksInByHand } from '@/services/attendanceMode/checksInByHand';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { consentOwner, useAuthStore } from '@/store/authStore';
import { isKioskOpen } from '@/store/openKiosk';
import { hasTrackingConsentAccepted } from '@/store/trackingConsent';
import { createChain } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { errorText } from '@/utils/errorText';
import type { PlainRecord } from '@/utils/plainData';
import { phoneTime, type TimerHandle, timers } from '@/utils/time';
import { sleep } from '@/utils/timeLimit';
import { seamlessTracking, type TrackingHealthStateV2 } from '../seamlessTimeTracking';
import {
  buildTrackingDiagnosticSnapshotV2,
  trackingDiagnosticSnapshotService,
} from '../trackingDiagnosticSnapshotService';
import {
  canAttemptSelfHeal,
  describeTrackingHealth,
  getIssueCodes,
  issueSignature,
  type TrackingHealthCheckSnapshot,
} from './healthCheck';
import { forgetIssues, isOnDuty, tellOfIssues } from './notices';

type Trigger = 'start' | 'interval' | 'foreground';

interface Finding {
  snapshot: TrackingHealthCheckSnapshot;
  issues: string[];
  /** The native core told how it is. */
  hasAnswered: boolean;
}

const CHECK_PERIOD_MS = 120_000;
const SELF_HEAL_WAIT_MS = 1_200;
const SELF_HEAL_PERIOD_MS = 60_000;
const REPEAT_NOTICE_MS = 1_800_000;
/** Time limits also end while Android holds the application still, and the core is well all the same. */
const LONGEST_SILENCE_MS = 1_800_000;

/** Tells the worker in his published hours what keeps automatic attendance from working, for as long as it does. */
export class TrackingHealthReminderService {
  private running = false;
  /** Grows with each stop: a check that outlives it ends without a word. */
  private stops = 0;
  private intervalHandle: TimerHandle | null = null;
  private stopFollowing: (() => void)[] = [];
  /** Of the issues that were found last; null while all is well. */
  private activeIssueSignature: string | null = null;
  /** When he was last told what is wrong, and how he puts it right. */
  private toldAt = Number.NEGATIVE_INFINITY;
  /** When the first question since the core's last answer ran out of time. */
  private silentSince: number | null = null;
  private lastSelfHealAttemptAt = Number.NEGATIVE_INFINITY;
  private checkInFlight = false;
  private pendingTrigger: Trigger | null = null;
  private readonly noticesInTurn = createChain();

  async start(): Promise<void> {
    if (this.running) return;
    this.running = true;
    this.stopFollowing = [
      appState.subscribe((state) => {
        if (state === 'active') this.requestHealthCheck('foreground');
      }),
      // He may put the phone away at once, and be reminded all evening of what he no longer wants.
      useAuthStore.subscribe(({ trackingConsentAccepted: choice }, before) => {
        const isKnown = choice !== null || checksInByHand();
        if (isKnown && choice !== before.trackingConsentAccepted) this.requestHealthCheck('start');
      }),
    ];
    this.intervalHandle = timers.setInterval(() => this.requestHealthCheck('interval'), CHECK_PERIOD_MS);
    // What was planned before he came to his tabs rings day and night.
    void this.forget();
    this.requestHealthCheck('start');
  }

  stop(): void {
    this.stops += 1;
    this.running = false;
    timers.clearInterval(this.intervalHandle);
    for (const stop of this.stopFollowing) stop();
    this.stopFollowing = [];
    this.activeIssueSignature = null;
    this.silentSince = null;
    this.pendingTrigger = null;
    this.checkInFlight = false;
    void this.forget();
  }

  /** One check at a time; of those asked for meanwhile, the last one follows. */
  private requestHealthCheck(trigger: Trigger): void {
    if (!this.running) return;
    if (this.checkInFlight) {
      this.pendingTrigger = trigger;
      return;
    }
    this.checkInFlight = true;
    const { stops } = this;
    const isStopped = () => stops !== this.stops;
    this.performHealthCheck(trigger, isStopped)
      .catch(() => undefined)
      .then(() => {
        if (isStopped()) return;
        this.checkInFlight = false;
        const next = this.pendingTrigger;
        this.pendingTrigger = null;
        if (next) this.requestHealthCheck(next);
      });
  }

  private async performHealthCheck(trigger: Trigger, isStopped: () => boolean): Promise<void> {
    // Who checks in by hand would read that he need not any more, once he has allowed what is missing. At a kiosk the phone
    // watches nobody, and would ring for whoever stands there.
    if (!resolveAuthContext().isSignedIn || checksInByHand() || (await isKioskOpen())) {
      this.activeIssueSignature = null;
      await this.forget();
      return;
    }
    const found = await look();
    if (this.isShortSilence(found)) return;
    let { snapshot, issues } = found;
    // The core has not yet been told of a worker who has just agreed; the next check knows more.
    if (
      trigger === 'start' &&
      snapshot.reasonCodes.includes('consent_missing') &&
      (await hasTrackingConsentAccepted())
    ) {
      return;
    }
    if (isStopped()) return;
    if (canAttemptSelfHeal(issues, snapshot)) {
      const next = await this.trySelfHeal(trigger, found);
      if (isStopped() || this.isShortSilence(next)) return;
      ({ snapshot, issues } = next);
    }
    const previous = this.activeIssueSignature;
    if (issues.length === 0) {
      this.activeIssueSignature = null;
      if (previous !== null) emitTrackingHealthEvent(trigger, 'tracking_health_resolved', { snapshot, issues });
      await this.forget();
      return;
    }

    const signature = issueSignature(issues);
    this.activeIssueSignature = signature;
    if (signature !== previous) {
      emitTrackingHealthEvent(trigger, 'tracking_health_issue_detected', { snapshot, issues });
    }
    const now = phoneTime.monotonic();
    if (!isOnDuty() || (signature === previous && now - this.toldAt < REPEAT_NOTICE_MS)) return;
    this.toldAt = now;
    await this.inTurn(async () => {
      if (!isStopped()) await tellOfIssues(issues);
    });
  }

  private isShortSilence({ hasAnswered }: Finding): boolean {
    const now = phoneTime.monotonic();
    this.silentSince = hasAnswered ? null : (this.silentSince ?? now);
    return this.silentSince !== null && now - this.silentSince < LONGEST_SILENCE_MS;
  }

  private forget(): Promise<void> {
    return this.inTurn(forgetIssues);
  }

  /** So that a notice that is just being posted does not outlive the stop. */
  private inTurn(change: () => Promise<void>): Promise<void> {
    return this.noticesInTurn(change).catch((error) =>
      console.error('[TrackingHealth] A notice could not be changed:', error),
    );
  }

  /** Gives the native runtime a moment to come back, and looks again. */
  private async trySelfHeal(trigger: Trigger, found: Finding): Promise<Finding> {
    const startedAt = phoneTime.monotonic();
    if (startedAt - this.lastSelfHealAttemptAt < SELF_HEAL_PERIOD_MS) return found;
    this.lastSelfHealAttemptAt = startedAt;
    const { provider } = found.snapshot;
    emit(trigger, 'tracking_health_self_heal_attempt', 'info', undefined, { issues: found.issues, provider });
    try {
      await sleep(SELF_HEAL_WAIT_MS);
      const next = await look();
      const { snapshot, issues } = next;
      const { trackingActive } = snapshot;
      const metadata = { issues, provider, trackingActive };
      const isHealed = issues.length === 0;
      const errorCode = isHealed ? undefined : 'self_heal_incomplete';
      emit(trigger, 'tracking_health_self_heal_result', isHealed ? 'success' : 'failure', errorCode, metadata);
      return next;
    } catch (error) {
      const metadata = { message: errorText(error) };
      emit(trigger, 'tracking_health_self_heal_result', 'failure', 'self_heal_exception', metadata);
      return found;
    }
  }
}

async function look(): Promise<Finding> {
  const isNative = isMobileNativeAttendanceAuthorityActive();
  const [answer, projection] = isNative
    ? await Promise.all([attendanceCoreModule.getHealthSnapshot(), attendanceCoreModule.getUiProjection()]).catch(
        () => [null, null],
      )
    : [null, null];
  const health = isHealthUnknown(answer) ? null : answer;
  const snapshot = describeTrackingHealth({ isNative, health, projection, diagnostics: await readDiagnostics() });
  return { snapshot, issues: getIssueCodes(snapshot), hasAnswered: !isNative || health !== null };
}

async function readDiagnostics() {
  const stored = await trackingDiagnosticSnapshotService.getSnapshot();
  if (stored) return stored;
  try {
    return diagnosticsOf(await seamlessTracking.refreshTrackingHealthStateV2());
  } catch {
    return attempt(() => diagnosticsOf(seamlessTracking.getTrackingHealthStateV2())) ?? null;
  }
}

function diagnosticsOf(health: TrackingHealthStateV2) {
  return buildTrackingDiagnosticSnapshotV2({
    ...health,
    trackingHealthWorksitesLoaded: health.worksitesLoaded,
    trackingHealthEffectiveState: health.effectiveState,
    trackingHealthReasons: health.reasonCodes,
    trackingHealthProvider: health.providerRuntime.provider,
    trackingHealthRefreshedAt: health.refreshedAt,
  });
}

function resolveAuthContext() {
  const session = useAuthStore.getState();
  const owner = consentOwner(session);
  return { owner, isSignedIn: session.isAuthenticated && owner.workerId !== null };
}

function emitTrackingHealthEvent(
  trigger: Trigger,
  stage: 'tracking_health_resolved' | 'tracking_health_issue_detected',
  { snapshot, issues }: Omit<Finding, 'hasAnswered'>,
): void {
  emit(trigger, stage, issues.length > 0 ? 'failure' : 'success', issues[0], { issues, ...snapshot });
}

function emit(
  trigger: Trigger,
  stage: string,
  outcome: 'info' | 'success' | 'failure',
  errorCode: string | undefined,
  metadata: PlainRecord,
): void {
  criticalOperationTelemetryService
    .captureEvent({
      operationType: 'tracking_health',
      mutation: 'tracking.health',
      stage,
      outcome,
      errorCode,
      ...resolveAuthContext().owner,
      metadata: { trigger, ...metadata },
    })
    .catch(() => undefined);
}

export const trackingHealthReminderService = new TrackingHealthReminderService();
