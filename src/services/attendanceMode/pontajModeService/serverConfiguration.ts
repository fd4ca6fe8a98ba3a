/*
 * Fetches the served worker's attendance settings from the backend and applies them to
 * WorkerConfiguration. A fetched answer and a payload that has already arrived both pass through
 * applyWhenOwned, which drops the result when the session changed meanwhile. Order numbers keep a
 * late answer from replacing a newer one, and the reports of one fetch share an operation id. On
 * iOS the same request also measures the phone's clock, and a measurement that failed because the
 * native side was not ready is kept for another try.
 */
import { device } from '#platform/device';
import type { HttpResponse } from '#platform/http';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { type Renewal, withTokenOf } from '@/services/foundation/callAs';
import { isSessionError } from '@/services/foundation/callFailure';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { consentOwner, useAuthStore } from '@/store/authStore';
import { type CapturedSession, captureSession, hasUsableSession } from '@/store/signedIn';
import { errorText } from '@/utils/errorText';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { type BackendTimeMeasurementResult, createIosBootstrapTimeMeasurement } from '../iosBootstrapTimeMeasurement';
import { mapServerPontajMode } from '../pontajConfigBuilder';
import { backendOrigin, fetchWithTimeout, REQUEST_LIMIT_MS } from './backendRequest';
import type { ClockDriftGuard } from './clockDriftGuard';
import type { WorkerConfiguration } from './configuration';
import { prepareServerConfigPayload } from './serverPayload';
import type { PontajConfig } from './types';

type Outcome = 'success' | 'failure' | 'info';
type Report = (stage: string, outcome: Outcome, details?: { errorCode?: string; metadata?: PlainRecord }) => void;

interface RunningFetch {
  order: number;
  session: CapturedSession;
  report: Report;
}

const isIos = () => device.os().name === 'ios';

/** Learns from the backend how the served worker's attendance is recorded. */
export class ServerConfiguration {
  private fetches = 0;
  /**
   * The highest order among the fetches that brought a well-formed payload. Failed requests leave
   * it alone, so an older answer may still count.
   */
  private latestAnswered = 0;
  /** The worker whose clock was not measured because the native side was not ready yet. */
  private iosTimeRetry: CapturedSession | null = null;
  /**
   * Shared by callers that arrive while a retry runs, so that they wait for it instead of starting
   * another.
   */
  private iosTimeRetryInFlight: Promise<void> | null = null;

  constructor(
    private readonly configuration: WorkerConfiguration,
    private readonly clockDrift: ClockDriftGuard,
  ) {}

  release(): void {
    this.iosTimeRetry = null;
  }

  async refreshConfig(): Promise<void> {
    if (!this.configuration.workerId) return;
    await this.applyWhenOwned(() => this.fetchServerConfig());
  }

  applyServerPayload(body: unknown): Promise<boolean> {
    return this.applyWhenOwned(() => prepareServerConfigPayload(body));
  }

  async retryIosTimeCalibrationAfterSync(): Promise<void> {
    if (this.iosTimeRetryInFlight) return this.iosTimeRetryInFlight;
    const retry = this.iosTimeRetry;
    // Taken out before the checks, so one entry gives at most one attempt. If the native side is
    // still not ready, onResult stores the session again.
    this.iosTimeRetry = null;
    if (!retry?.isCurrent() || !isIos() || !hasUsableSession()) return;
    // refreshConfig is async, so this cleanup runs after the field is set. Without it, later calls
    // would keep getting the settled promise.
    this.iosTimeRetryInFlight = this.refreshConfig().finally(() => {
      this.iosTimeRetryInFlight = null;
    });
    return this.iosTimeRetryInFlight;
  }

  /** The usable part of the server's answer, or null. Never rejects, and changes no configuration itself. */
  async fetchServerConfig(): Promise<Partial<PontajConfig> | null> {
    const report = this.createReport();
    report('start', 'info', { metadata: { workerId: this.configuration.workerId } });
    try {
      const session = captureSession();
      if (session.token() === null) {
        report('session_missing', 'failure', { errorCode: 'sync_session_missing' });
        return null;
      }
      const origin = backendOrigin();
      if (!origin) {
        report('config_url_missing', 'failure', { errorCode: 'config_url_missing' });
        return null;
      }
      // Counted once for each fetch, not for each token, so a repeat of ask with a renewed token
      // keeps its place in the order.
      this.fetches += 1;
      const fetch = { order: this.fetches, session, report };
      const note = ({ refreshed, tokenChanged }: Renewal) => {
        const metadata = { refreshed, tokenAdvanced: tokenChanged };
        if (refreshed) report('bootstrap_session_refresh_recovered', 'info', { metadata });
        else if (tokenChanged) report('bootstrap_stale_token_retry', 'info');
      };
      return await withTokenOf(session, (token) => this.ask(origin, token, fetch), isSessionError, note);
    } catch (error) {
      if (isSessionError(error)) {
        report('bootstrap_http_error', 'failure', { errorCode: 'sync_session_expired', metadata: { status: 401 } });
      } else {
        const metadata = { message: errorText(error) };
        report('exception', 'failure', { errorCode: 'config_fetch_exception', metadata });
      }
      return null;
    }
  }

  /**
   * Gives null at the first stage that fails. What it throws, such as a parse error on malformed
   * text, becomes a report and null in fetchServerConfig.
   */
  private async ask(origin: string, token: string, fetch: RunningFetch): Promise<Partial<PontajConfig> | null> {
    const { report } = fetch;
    const url = `${origin}/api/mobile/bootstrap`;
    report('request_sent', 'info', { metadata: { url } });
    const measurement = await this.createTimeMeasurement(fetch)(url);
    try {
      const response = await fetchWithTimeout(measurement?.url ?? url, token);
      // The session may have changed during the request, so this comes before any use of the
      // answer, its server time included.
      if (!this.isWanted(fetch)) return null;
      if (!response.ok) {
        const { status } = response;
        report('bootstrap_http_error', 'failure', { errorCode: `http_${status}`, metadata: { status } });
        return null;
      }

      // A missing date header gives NaN and is skipped. The time is noted before the body is
      // examined, so an unusable payload still supplies it.
      const serverTime = Date.parse(response.headers.date ?? '');
      if (!Number.isNaN(serverTime)) this.clockDrift.noteServerTime(serverTime);
      let body: unknown = JSON.parse(response.text);
      if (isRecord(body) && body.status === 'disabled') {
        // The measurement belongs to the first request, so it ends before the second endpoint is
        // asked. That request takes time too, hence the repeated isWanted check.
        await measurement?.cancel();
        const older = await fetchWithTimeout(`${origin}/api/mobile/config`, token);
        if (!older.ok || !this.isWanted(fetch)) return null;
        body = JSON.parse(older.text);
      }
      if (!isRecord(body) || body.success !== true || !body.config) {
        report('invalid_payload', 'failure', { errorCode: 'config_payload_invalid' });
        return null;
      }
      // No await lies between the last isWanted check and this line, so the number can only rise.
      // With fetches 1 and 2 under way, an answer to 2 sets it to 2, and a later answer to 1 fails
      // 1 > 2 and is dropped.
      this.latestAnswered = fetch.order;
      const prepared = await prepareServerConfigPayload(body);
      if (!prepared) return null;
      await measurement?.complete(this.describeForMeasurement(response, body, prepared));
      report('success', 'success', { metadata: describeSuccess(body, prepared) });
      return prepared;
    } finally {
      // Runs on every exit, also after complete, so cancel has to tolerate a measurement that is
      // already finished or cancelled.
      await measurement?.cancel();
    }
  }

  /** An answer counts only for the worker who asked, and only while no later request was answered before it. */
  private isWanted({ session, order }: RunningFetch): boolean {
    return session.isCurrent() && order > this.latestAnswered;
  }

  /**
   * Captures the session before the work starts and compares it afterwards, so settings prepared
   * under one session are not applied under another. A rejection counts like null; true means that
   * applyServer ran.
   */
  private async applyWhenOwned(prepare: () => Promise<Partial<PontajConfig> | null>): Promise<boolean> {
    const session = captureSession();
    const prepared = await prepare().catch(() => null);
    if (!prepared || !session.isCurrent()) return false;
    this.configuration.applyServer(prepared);
    return true;
  }

  /**
   * Takes the operation id and the store's owner once, so that the reports of a fetch stay joined.
   * A failed capture is swallowed and cannot disturb the fetch.
   */
  private createReport(): Report {
    const operationId = generateOperationId('sync_pull');
    const { companyId, workerId } = consentOwner(useAuthStore.getState());
    return (stage, outcome, details) => {
      criticalOperationTelemetryService
        .captureEvent({
          operationId,
          operationType: 'sync_pull',
          mutation: 'mobileConfig.fetch',
          stage,
          outcome,
          workerId: workerId ?? this.configuration.workerId,
          companyId: companyId ?? undefined,
          ...details,
        })
        .catch(() => undefined);
    };
  }

  private createTimeMeasurement(fetch: RunningFetch) {
    return createIosBootstrapTimeMeasurement({
      requestBudgetMs: REQUEST_LIMIT_MS,
      isIos,
      session: fetch.session,
      bridge: () => attendanceCoreModule,
      onResult: (result) => {
        // Only this reason keeps the session for another try; each other result, a success
        // included, clears it.
        const isRetried = result.status === 'unavailable' && result.reason === 'native_binding_unavailable';
        this.iosTimeRetry = isRetried ? fetch.session : null;
        const outcome = result.status === 'committed' ? 'success' : 'info';
        fetch.report('native_time_calibration', outcome, { metadata: describeMeasurement(result) });
      },
    });
  }

  /**
   * Replaces consent and duty stop with the phone's own values. Both consent flags must be exactly
   * true, so an unknown one counts as no consent.
   */
  private describeForMeasurement(response: HttpResponse, body: PlainRecord, prepared: Partial<PontajConfig>) {
    const { hasTrackingConsent, trackingConsentAccepted } = useAuthStore.getState();
    const hasConsent = hasTrackingConsent === true && trackingConsentAccepted === true;
    return {
      status: response.status,
      url: response.url,
      body,
      configuration: {
        ...prepared,
        consentEnabled: hasConsent,
        trackingConsent: hasConsent,
        privacyDutyStop: this.configuration.config.privacyDutyStop,
      },
      sites: prepared.siteSnapshot ?? [],
    };
  }
}

/**
 * Prefers prepared values over the raw answer. The count uses ||, so an empty snapshot falls back
 * too: no sites but 2 geofences gives 2.
 */
function describeSuccess(body: PlainRecord, prepared: Partial<PontajConfig>): PlainRecord {
  const config = isRecord(body.config) ? body.config : {};
  const geofences = Array.isArray(body.geofences) ? body.geofences : [];
  return {
    mode: prepared.mode ?? mapServerPontajMode(config.pontajMode as string),
    runtimeAuthority: 'unified',
    geofenceEnabled: Boolean(prepared.geofenceEnabled ?? config.geofenceEnabled),
    geofenceCount: prepared.siteSnapshot?.length || geofences.length,
  };
}

/**
 * Picks the fields that fit the status. The range width appears only when readiness is present and
 * its policy window was allowed.
 */
function describeMeasurement(result: BackendTimeMeasurementResult): PlainRecord {
  const { status } = result;
  if (status === 'unavailable')
    return { status, ...(result.reason && { reason: result.reason }), providerArmed: false };
  if (status !== 'committed') return { status, providerArmed: false };
  const readiness = result.collectionReadiness;
  return {
    status,
    measurementSpanMs: result.measurementSpanMs,
    ...(readiness && {
      collectionClockRestored: readiness.clockRestored,
      collectionPolicyAllowed: readiness.policyWindowAllowed,
      collectionReason: readiness.reason,
      ...(readiness.policyWindowAllowed && { collectionRangeWidthMs: readiness.timeRangeWidthMs }),
      captureTimeQualified: false,
    }),
    providerArmed: false,
  };
}
