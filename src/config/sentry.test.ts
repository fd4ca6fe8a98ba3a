/*
 * Sends each kind of secret through each way by which data leaves the application, and looks for
 * it in what comes out. Set-up runs once: it silences and collects the console, starts crash
 * reporting and keeps the hook through which events pass. The tests share that state and the
 * recorded reports, so they look at the newest report or compare with a count taken before. The
 * remaining tests cover the user's identity, the client's own objects and unusable DSNs.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { crashReporting } from '#platform/crashReporting';
import { files } from '#platform/files';
import { keyValue } from '#platform/keyValue';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { getStartupTraceSnapshot, logStartupError, logStartupStage } from '@/services/foundation/startupCrashLogger';
import { authTransitionTelemetryService } from '@/services/workerSession/authTransitionTelemetryService';
import { recordBootstrapError, recordBootstrapStage } from '@/startup/bootstrapTrace';
import { clearSentryUser, initSentry, Sentry, setSentryUser } from './sentry';

/**
 * Has no character that JSON escapes, so a plain search finds it in output that was stringified
 * several times.
 */
const SECRET = 's3cr3t.v4lue';

const cyclic: Record<string, unknown> = { sessionToken: SECRET };
// JSON.stringify throws on a cycle, so output that still held this one would fail the test before
// any expectation.
cyclic.self = cyclic;

/**
 * The keys become test names. In the JSON text the password itself begins with a quote, so
 * redaction has to get past an escaped quote inside an escaped text.
 */
const LEAKS: Record<string, unknown> = {
  'a bearer credential': `rejected: Bearer ${SECRET}`,
  'a sign-in link': `kestrane://invite/${SECRET}?lang=ro`,
  'an address': `https://orvanta.ro/login?token=${SECRET}&x=1`,
  'a signed file address': `PUT https://files.orvanta.ro/photos/1?grant=eyJrIjoxfQ&signature=${SECRET}#page failed`,
  'JSON text': JSON.stringify({ body: JSON.stringify({ password: `"${SECRET}` }), session_token: SECRET }),
  'a record': { headers: { Authorization: `Bearer ${SECRET}` }, items: [{ accessToken: SECRET }] },
  'a cyclic record': cyclic,
};

const printed: string[] = [];
/**
 * Set during set-up, so the ways below may use it only once they are called.
 */
let outgoing: (event: Record<string, unknown>) => unknown;

/**
 * A record is not stringified itself, since one of them is cyclic; a short JSON text with a
 * password takes its place.
 */
const asText = (leak: unknown) =>
  typeof leak === 'string' ? leak : `headers: ${JSON.stringify({ password: SECRET })}`;
/**
 * The name 'note' is not a secret one, so the secret has to be found within the text.
 */
const asRecord = (leak: unknown) => (typeof leak === 'string' ? { note: leak } : (leak as Record<string, unknown>));
const lastReport = () => phone.records.crashReports().at(-1);

const WAYS_OUT: Record<string, (leak: unknown) => unknown> = {
  'a reported error'(leak) {
    // The same leak goes into the message, the extra data and a tag, which are separate parts of
    // the report.
    Sentry.captureException(new Error(asText(leak)), { extra: asRecord(leak), tags: { leak: asText(leak) } });
    return lastReport();
  },
  'a reported message'(leak) {
    Sentry.captureMessage(asText(leak), { extra: asRecord(leak) });
    return lastReport();
  },
  'a breadcrumb'(leak) {
    // A breadcrumb is seen only with a later report, hence the message that follows.
    Sentry.addBreadcrumb({ message: asText(leak), data: asRecord(leak) });
    Sentry.captureMessage('after the breadcrumb');
    return lastReport();
  },
  'contexts and request of a report': (leak) =>
    outgoing({ contexts: { state: asRecord(leak) }, request: { url: asText(leak), data: leak } }),
  'a transaction': (leak) =>
    outgoing({ type: 'transaction', transaction: asText(leak), spans: [{ description: asText(leak), data: leak }] }),
  async 'the error log'(leak) {
    // The capture returns nothing to wait for here, so the test polls until the stored log differs
    // from this earlier state.
    const before = await keyValue.getItem('@error_log');
    errorReportingService.captureException(new Error(asText(leak)), asRecord(leak));
    await until(async () => expect(await keyValue.getItem('@error_log')).not.toBe(before));
    return [await keyValue.getItem('@error_log'), errorReportingService.exportLog(), lastReport()];
  },
  async 'the release log'(leak) {
    await releaseRuntimeEvidenceService.append({ event: asText(leak), details: leak });
    // The check reads the file itself, so the append and the flush are both awaited first.
    await releaseRuntimeEvidenceService.flush('test');
    return files.readText(`${files.documentsDirectory()}diagnostics/release-runtime-events-v1.jsonl`);
  },
  'the journals of attendance and sign-in': (leak) =>
    Promise.all(
      [{ note: asText(leak) }, asRecord(leak)].flatMap((metadata) => [
        criticalOperationTelemetryService.captureEvent({ outcome: 'failure', errorCode: asText(leak), metadata }),
        criticalOperationTelemetryService.captureTransitionEvidence({
          transitionType: 'checkin',
          outcome: 'failure',
          failureMode: asText(leak),
          metadata,
        }),
        authTransitionTelemetryService.captureEvent({ eventCode: 'refresh_failed', metadata }),
      ]),
    ),
  async 'the start-up record'(leak) {
    logStartupStage('deep_link_event_received', asRecord(leak));
    logStartupError('deep_link_event_failed', new Error(asText(leak)), asRecord(leak));
    return getStartupTraceSnapshot();
  },
  'the console'(leak) {
    // Errors are recorded once as text and once as an Error object, to cover both forms.
    recordBootstrapStage('stage', asRecord(leak));
    recordBootstrapError('stage', asText(leak), asRecord(leak));
    recordBootstrapError('stage', new Error(asText(leak)));
    return printed;
  },
};

beforeAll(() => {
  for (const level of ['log', 'warn', 'error'] as const) {
    // Replaced before crash reporting starts, so that its own messages are collected as well.
    jest.spyOn(console, level).mockImplementation((...args) => void printed.push(args.join(' ')));
  }
  // A spy still calls the real function, so reports go on arriving while the options can be read
  // from the first call.
  const init = jest.spyOn(crashReporting, 'init');
  process.env.EXPO_PUBLIC_SENTRY_DSN = 'https://key@crash.invalid/1';
  initSentry();
  const options = init.mock.calls[0]![0];
  expect(options).toMatchObject({ environment: 'production', release: 'orvanta@1.0.0', tracesSampleRate: 0.1 });
  // Kept so that tests can pass in events with contexts, spans or requests that the capture calls
  // here do not build.
  outgoing = options.beforeSend;
});

describe.each(Object.entries(WAYS_OUT))('%s', (_, leave) => {
  test.each(Object.entries(LEAKS))('carries no secret of %s', async (_name, leak) => {
    const left = JSON.stringify(await leave(leak));
    // Without this a way out that dropped the data altogether would pass too.
    expect(left).toContain('[REDACTED]');
    expect(left).not.toContain(SECRET);
  });
});

// 'signature' is not among the names that the text patterns know, and no address precedes it, so
// these values can be caught only by the names of their fields.
test('the crash client notes no query beside an address', () => {
  const spans = [{ data: { 'http.query': `?signature=${SECRET}` } }];
  expect(JSON.stringify(outgoing({ spans, request: { query_string: `signature=${SECRET}` } }))).not.toContain(SECRET);
});

test('the working objects of the crash client pass as they are', () => {
  const sdkProcessingMetadata = { scope: new Map() };
  expect(outgoing({ message: 'x', sdkProcessingMetadata })).toEqual({ message: 'x', sdkProcessingMetadata });
  // Equality would accept a copy, so identity is checked as well.
  expect((outgoing({ sdkProcessingMetadata }) as Record<string, unknown>).sdkProcessingMetadata).toBe(
    sdkProcessingMetadata,
  );
});

// The email address is passed in on purpose and must not appear anywhere in the report.
test('reports name the signed-in worker by id alone, and nobody after sign-out', () => {
  setSentryUser('w1', { companyId: 'c1', role: 'worker', email: 'a@b.ro' });
  Sentry.captureMessage('signed in');
  expect(lastReport()).toMatchObject({
    user: { id: 'w1' },
    tags: { companyId: 'c1', 'actor.role': 'worker', 'actor.user_id': 'w1', 'app.surface': 'mobile' },
  });
  expect(JSON.stringify(lastReport())).not.toContain('a@b.ro');
  clearSentryUser();
  Sentry.captureMessage('signed out');
  expect(lastReport()).toMatchObject({ user: null, tags: { 'app.surface': 'mobile', env: 'production' } });
  // The match above tolerates additional tags, so the names are compared exactly to show that the
  // worker's tags are gone.
  expect(Object.keys(lastReport()!.tags as object)).toEqual(['app.surface', 'env']);
});

// Covers an empty text, an address without a key and a text that is no address.
test.each(['', 'https://crash.invalid/1', 'soon'])('with the DSN %p the application says so and goes on', (dsn) => {
  const reports = phone.records.crashReports().length;
  process.env.EXPO_PUBLIC_SENTRY_DSN = dsn;
  // Emptied so that the first entries are those of this start.
  printed.length = 0;
  // The shared module was already started during set-up, so a fresh copy is loaded to go through
  // the start again with this DSN.
  jest.isolateModules(() => {
    const fresh = require('./sentry') as typeof import('./sentry');
    fresh.initSentry();
    fresh.Sentry.captureMessage('nobody hears');
  });
  expect(printed[0]).toBe('[Sentry] No DSN configured - error reporting disabled');
  expect(printed[1]).toMatch(/^\[Sentry\] Set .*\bEXPO_PUBLIC_SENTRY_DSN\b/);
  expect(phone.records.crashReports()).toHaveLength(reports);
});
