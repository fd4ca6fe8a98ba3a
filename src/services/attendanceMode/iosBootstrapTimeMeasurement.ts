/*
 * Wraps one bootstrap request in a time measurement that a native bridge begins, completes or
 * cancels. The factory checks platform, budget, address, owner and bridge, then `begin` obtains a
 * challenge and hands out a handle whose address carries it. The caller sends the request to that
 * address and passes the response to `complete`, or calls `cancel`. One budget timer runs from
 * before the native begin until the measurement ends, and `close` is the common way out for
 * timeout, cancel and failure. Results go to `onResult` as long as the sign-in is still current.
 */
import type { CapturedSession, SignIn } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { type TimerHandle, timers } from '@/utils/time';

interface MeasuredSignIn {
  companyId: string;
  workerId: string;
  sessionGeneration: number;
}

type NativeOperation = (request: PlainRecord) => Promise<unknown>;

interface TimeMeasurementBridge {
  beginBackendTimeMeasurement?: NativeOperation;
  completeBackendTimeMeasurement?: NativeOperation;
  cancelBackendTimeMeasurement?: NativeOperation;
}

/**
 * A range width comes with an allowed window and not otherwise; `collectionReadiness` drops
 * answers that mix the two shapes.
 */
export type CollectionReadiness =
  | { clockRestored: true; policyWindowAllowed: true; reason: string; timeRangeWidthMs: number }
  | { clockRestored: boolean; policyWindowAllowed: false; reason: string };

export type BackendTimeMeasurementResult =
  | { status: 'committed'; measurementSpanMs: number; collectionReadiness?: CollectionReadiness }
  | { status: 'unconfirmed' }
  | { status: 'unavailable'; reason?: 'native_binding_unavailable' };

export interface IosBootstrapTimeMeasurementOptions {
  /** For the whole measurement, the request included. */
  requestBudgetMs: number;
  isIos(): boolean;
  /**
   * `isCurrent` is asked anew before the address is handed out, before the native completion and
   * before a report, since the sign-in may change during any wait.
   */
  session: SignIn & Pick<CapturedSession, 'isCurrent'>;
  bridge(): TimeMeasurementBridge;
  onResult?(result: BackendTimeMeasurementResult): void;
}

interface BootstrapResponse {
  status: number;
  url: string;
  body: unknown;
  configuration: PlainRecord;
  sites: readonly unknown[];
}

/**
 * Call `complete` with the response or `cancel` when there is none. After either, or once the
 * budget is used up, further calls do nothing.
 */
export interface BootstrapTimeMeasurementHandle {
  /** The address to ask, which carries the challenge. */
  url: string;
  cancel(): Promise<void>;
  complete(response: BootstrapResponse): Promise<void>;
}

const CHALLENGE_PARAMETER = 'timeMeasurementChallenge';
/**
 * 2147483647, the longest delay a JavaScript timer holds in 32 signed bits; a longer one would
 * fire almost at once and end the measurement.
 */
const LONGEST_BUDGET_MS = 2 ** 31 - 1;
/**
 * A unique symbol, so that no native answer can be mistaken for the interruption.
 */
const INTERRUPTED = Symbol('interrupted');

const CLOCK_REASONS = [
  'noCommittedMeasurement',
  'incompleteProvisioning',
  'witnessMissing',
  'kernelUnavailable',
  'wallClockChanged',
  'elapsedRegressed',
  'anchorExpired',
  'unsafeClock',
].map((reason) => `clock_${reason}`);

const POLICY_REASONS = [
  'notImplemented',
  'invalidConfiguration',
  'ownerMismatch',
  'staleContext',
  'consentMissing',
  'outsideAuthorizedWindow',
  'dutyStopped',
  'invalidObservation',
  'invalidQualityPolicy',
].map((reason) => `policy_${reason}`);

/**
 * `min` itself is allowed; fractions, NaN, numeric strings and integers too large to be exact are
 * not.
 */
const isWhole = (value: unknown, min: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= min;
const isChallenge = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{32}$/.test(value);
/**
 * One to 512 characters with no white space or control character anywhere, so 'worker 1' fails
 * just as an empty text does.
 */
const isIdentifier = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.length <= 512 &&
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what it keeps out.
  /^[^\u0000-\u0020\u007f\u00a0\u1680\u2000-\u200a\u2028\u2029\u202f\u205f\u3000\ufeff]+$/.test(value);

/**
 * The path must match exactly, so a trailing slash is refused. A query is let through, because the
 * received address carries the challenge there.
 */
function parseEndpoint(text: string): URL | null {
  const url = attempt(() => new URL(text));
  const isAllowed =
    url?.protocol === 'https:' &&
    !url.username &&
    !url.password &&
    !url.hash &&
    url.pathname === '/api/mobile/bootstrap';
  return url && isAllowed ? url : null;
}

/** The server's measurement, when the answer belongs to this challenge, owner and session. */
function measurementIn(response: BootstrapResponse, sent: URL, challenge: string, owner: MeasuredSignIn) {
  const { body } = response;
  const received = parseEndpoint(response.url);
  // `getAll` shows a repeated parameter, which `get` would hide: the right challenge given twice
  // has length 2 and is refused below.
  const challenges = received?.searchParams.getAll(CHALLENGE_PARAMETER) ?? [];
  if (response.status !== 200 || received?.origin !== sent.origin) return null;
  if (challenges.length !== 1 || challenges[0] !== challenge) return null;
  if (!isRecord(body) || body.success !== true || !isRecord(body.config) || !isRecord(body.bootstrap)) return null;
  const { bootstrap, timeMeasurement: measured } = body;
  if (bootstrap.status !== 'ok' || !isRecord(bootstrap.session) || !isRecord(measured)) return null;
  const { companyId, workerId, sessionId, serverExecutionTimeMs, sessionExpiresAtMs } = measured;
  // The measurement and the bootstrap session must name the same session. Equality alone would
  // accept two absent values, so the identifier and whole-number checks are needed beside it.
  const isSound =
    measured.version === 1 &&
    measured.source === 'convex_bootstrap_http_action' &&
    measured.challenge === challenge &&
    companyId === owner.companyId &&
    workerId === owner.workerId &&
    isIdentifier(sessionId) &&
    bootstrap.session.companyId === companyId &&
    bootstrap.session.workerId === workerId &&
    bootstrap.session.sessionId === sessionId &&
    bootstrap.session.expiresAt === sessionExpiresAtMs &&
    isWhole(serverExecutionTimeMs, 1) &&
    isWhole(sessionExpiresAtMs, 1) &&
    sessionExpiresAtMs > serverExecutionTimeMs;
  return isSound ? measured : null;
}

/**
 * Null for any contradictory report. The caller then leaves the readiness out, and the committed
 * result stands without it.
 */
function collectionReadiness(value: unknown): CollectionReadiness | null {
  if (!isRecord(value) || value.version !== 1 || value.providerArmed !== false) return null;
  const { captureTimeQualified, clockRestored, policyWindowAllowed, reason, timeRangeWidthMs } = value;
  if (captureTimeQualified !== false || typeof reason !== 'string') return null;
  if (reason === 'policy_window_allowed') {
    if (clockRestored !== true || policyWindowAllowed !== true || !isWhole(timeRangeWidthMs, 0)) return null;
    return { clockRestored, policyWindowAllowed, reason, timeRangeWidthMs };
  }
  if (policyWindowAllowed !== false || timeRangeWidthMs !== undefined) return null;
  // The reason must fit the state of the clock: 'clock_anchorExpired' passes with `clockRestored:
  // false` but gives null with true, where a policy reason is expected. The bare 'unconfirmed'
  // counts as a clock reason.
  const isClockReason = clockRestored === false && [...CLOCK_REASONS, 'unconfirmed'].includes(reason);
  const isPolicyReason = clockRestored === true && POLICY_REASONS.includes(reason);
  return isClockReason || isPolicyReason ? { clockRestored, policyWindowAllowed, reason } : null;
}

function committedResult(answer: unknown): BackendTimeMeasurementResult {
  if (!isRecord(answer)) return { status: 'unconfirmed' };
  const { measurementSpanMs, expiresAfterMs, backendTimeLowerAtReceiptMs: lower } = answer;
  // The order matters: `lower` must be known as a whole number before it serves as the minimum for
  // the upper bound. With a lower bound of 100, an upper one of 180 or 100 passes and 99 does not.
  const isCommitted =
    answer.version === 1 &&
    answer.calibrationCommitted === true &&
    answer.providerArmed === false &&
    answer.absoluteUtcAccuracyCertified === false &&
    isIdentifier(answer.measurementID) &&
    isIdentifier(answer.backendReference) &&
    isWhole(expiresAfterMs, 1) &&
    isWhole(lower, 1) &&
    isWhole(answer.backendTimeUpperAtReceiptMs, lower);
  if (!isCommitted || !isWhole(measurementSpanMs, 1)) return { status: 'unconfirmed' };
  const readiness = collectionReadiness(answer.collectionReadiness);
  return { status: 'committed', measurementSpanMs, ...(readiness && { collectionReadiness: readiness }) };
}

/**
 * Lets a native core on iOS set its clock by the bootstrap request. The answered operation gives null wherever there
 * is nothing to measure, and the request then goes out unchanged.
 */
export function createIosBootstrapTimeMeasurement(options: IosBootstrapTimeMeasurementOptions) {
  return async (address: string): Promise<BootstrapTimeMeasurementHandle | null> => {
    const { requestBudgetMs } = options;
    if (!options.isIos() || !isWhole(requestBudgetMs, 1) || requestBudgetMs > LONGEST_BUDGET_MS) return null;
    try {
      const url = parseEndpoint(address);
      const { companyId, workerId, sessionGeneration } = options.session;
      // Taken off the bridge, these functions run without it as their `this` and must not depend
      // on it.
      const { beginBackendTimeMeasurement, completeBackendTimeMeasurement, cancelBackendTimeMeasurement } =
        options.bridge();
      if (!url || url.searchParams.has(CHALLENGE_PARAMETER)) return null;
      if (!isIdentifier(companyId) || !isIdentifier(workerId) || !isWhole(sessionGeneration, 0)) return null;
      // All three are required before beginning, since a measurement that could not be cancelled
      // or completed must not be opened.
      if (!beginBackendTimeMeasurement || !completeBackendTimeMeasurement || !cancelBackendTimeMeasurement) return null;

      // The `await` keeps a rejection inside this `try`: a native begin that throws at once
      // rejects `begin()`, and the request must still go out unchanged.
      return await new TimeMeasurement(url, { companyId, workerId, sessionGeneration }, options, {
        begin: beginBackendTimeMeasurement,
        complete: completeBackendTimeMeasurement,
        cancel: cancelBackendTimeMeasurement,
      }).begin();
    } catch {
      return null;
    }
  };
}

/**
 * One instance serves one request. `isFinished` bars a second end, whether by `complete` or
 * `close`; `isInterrupted` is set by `close` alone, so a completion under way can still be cut off
 * by the budget.
 */
class TimeMeasurement {
  private challenge: string | null = null;
  private isFinished = false;
  private isInterrupted = false;
  private isCancelSent = false;
  /**
   * Must stand before `interruption`: fields are initialised in order and the promise sets
   * `interrupt` at once, so in the other order this empty function would overwrite the resolver.
   */
  private interrupt: (value: typeof INTERRUPTED) => void = () => undefined;
  private readonly interruption = new Promise<typeof INTERRUPTED>((resolve) => {
    this.interrupt = resolve;
  });
  private budget: TimerHandle | null = null;

  constructor(
    private readonly url: URL,
    private readonly owner: MeasuredSignIn,
    private readonly options: IosBootstrapTimeMeasurementOptions,
    private readonly native: Record<'begin' | 'complete' | 'cancel', NativeOperation>,
  ) {}

  async begin(): Promise<BootstrapTimeMeasurementHandle | null> {
    // Started before the native call, so that its time counts against the budget too.
    this.budget = timers.setTimeout(() => this.close(), this.options.requestBudgetMs);
    const request = { ...this.owner, serverOrigin: this.url.origin };
    const begun = this.native.begin(request).then((answer) => {
      // An answer that comes too late still opened a measurement on the native side.
      if (isRecord(answer) && isChallenge(answer.challenge)) this.challenge = answer.challenge;
      // `close` found no challenge when it ran, so the cancel is made up for here.
      if (this.isInterrupted) this.sendCancel();
      return answer;
    });
    try {
      // When the interruption wins, the symbol is no record and becomes `{}` below, which ends as
      // 'unconfirmed'. A later rejection of `begun` is still handled by the race.
      const answer = await Promise.race([begun, this.interruption]);
      const record = isRecord(answer) ? answer : {};
      const { challenge } = this;
      if (record.version === 1 && record.providerArmed === false && challenge) {
        // The throw skips the reports and leads to `close`, which cancels the challenge.
        if (this.isInterrupted || !this.options.session.isCurrent()) throw new Error('measurement_interrupted');
        const url = new URL(this.url);
        url.searchParams.set(CHALLENGE_PARAMETER, challenge);
        return {
          url: url.href,
          cancel: async () => {
            // Without this check, a cancel after `complete` had begun would interrupt the native
            // completion.
            if (!this.isFinished) this.close();
          },
          complete: (response) => this.complete(response, challenge),
        };
      }
      if (record.supported !== false) this.report({ status: 'unconfirmed' });
      else if (record.reason !== 'authenticated_native_binding_unavailable') this.report({ status: 'unavailable' });
      else this.report({ status: 'unavailable', reason: 'native_binding_unavailable' });
    } catch {
      // Closed below: the request goes out without a measurement.
    }
    // Also cancels a challenge that came with an answer refused above, for instance one of another
    // version.
    this.close();
    return null;
  }

  private async complete(response: BootstrapResponse, challenge: string): Promise<void> {
    if (this.isFinished) return;
    // Set before the first wait, so that a second call returns while this one is still running.
    this.isFinished = true;
    try {
      const measurement = this.options.session.isCurrent()
        ? measurementIn(response, this.url, challenge, this.owner)
        : null;
      if (!measurement) {
        this.close();
        return;
      }
      const { owner } = this;
      const completed = this.native.complete({
        ...owner,
        serverOrigin: this.url.origin,
        challenge,
        measurement,
        credentialSessionRechecked: true,
        configuration: { ...response.configuration, ...owner, currentWorkerId: owner.workerId },
        sites: response.sites,
      });
      const answer = await Promise.race([completed, this.interruption]);
      // The flag decides, not the answer: once the budget has run out, the cancel has been sent,
      // and even an answer that won the race must not count as committed.
      this.report(this.isInterrupted ? { status: 'unconfirmed' } : committedResult(answer));
    } catch {
      this.report({ status: 'unconfirmed' });
      this.close();
    } finally {
      timers.clearTimeout(this.budget);
    }
  }

  /**
   * May run more than once: the flags stay set, the cancel goes out a single time and resolving a
   * settled promise changes nothing.
   */
  private close(): void {
    this.isFinished = true;
    this.isInterrupted = true;
    timers.clearTimeout(this.budget);
    this.sendCancel();
    this.interrupt(INTERRUPTED);
  }

  private sendCancel(): void {
    // Without a challenge the sent flag stays false, so that a challenge arriving late can still
    // be cancelled.
    if (!this.challenge || this.isCancelSent) return;
    this.isCancelSent = true;
    this.native.cancel({ challenge: this.challenge }).catch(() => undefined);
  }

  private report(result: BackendTimeMeasurementResult): void {
    // A throwing listener must not get out: in `complete` it would land in the catch, which would
    // cancel a measurement already committed.
    try {
      if (this.options.session.isCurrent()) this.options.onResult?.(result);
    } catch {
      // The listener's failure is its own.
    }
  }
}
