/*
 * Tests the privacy audit and its checks against a simulated backend, reached through one
 * ConvexClient connection that the whole suite shares. convex.query is replaced by a spy that
 * passes calls on to that connection, which lets a test count them, hold an answer back or make
 * them fail. Samples and entries are written straight into the backend's database and then read
 * through the services. Before each test those records are erased, ANDREI is signed in and the
 * service's cache is emptied, so a test must insert what it needs.
 */
import { closeEntry, openEntry } from '@simulator/backend/rules/toldVisits';
import type { ConvexClient } from 'convex/browser';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { connectToBackend, convex, createBackendClient } from '@/services/foundation/convex';
import { signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { ANDREI, COMPANY, ION, signIn, startApplication, withBackend } from '@/store/testing';
import { privacyAuditService, testingService } from '.';
import type { PrivacyAudit } from './privacyAuditService';

const DAY = 86_400_000;
const OWN_SITE = 'site_scoala_titan';

let connection: ConvexClient;
let query: jest.SpyInstance;
afterAll(async () => {
  useAuthStore.setState({ sessionToken: null });
  await connection.close();
});
const backend = withBackend();
const become = async (workerId: string) =>
  signInAs({ companyId: COMPANY, workerId }, await signIn(await startApplication(), workerId));

/**
 * Uses the project's own location, so a sample taken here counts as inside the boundary.
 */
const atWork = () => {
  const { lat, lng } = backend()
    .controls.listProjects()
    .find(({ _id }) => _id === OWN_SITE)!.location;
  return { latitude: lat, longitude: lng };
};

/**
 * Writes past the phone, directly into the backend, which is why a test can date a sample months
 * back.
 */
function sampleOf(workerId: string, position: { latitude: number; longitude: number }, timestamp = clock.now()) {
  backend().change((db) =>
    db.insert('evidenceRecords', {
      kind: 'locationSample',
      companyId: COMPANY,
      workerId,
      body: { ...position, timestamp },
    }),
  );
}

beforeAll(async () => {
  connection = connectToBackend(backend().address);
  query = jest.spyOn(convex, 'query').mockImplementation(createBackendClient(() => connection).query);
  // The store must have finished loading before a test signs in; setImmediate lets other work
  // proceed between looks.
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
});
beforeEach(async () => {
  backend().change((db) => {
    for (const table of ['evidenceRecords', 'gdprRequests', 'timeEntries'] as const)
      for (const { _id } of db.all(table)) db.remove(table, _id);
  });
  await become(ANDREI);
  // The two services are singletons, so sites and a cached audit would otherwise carry over from
  // the test before.
  privacyAuditService.setWorkSites([]);
  privacyAuditService.clearCache();
  // Comes last, so that queries made while signing in are not counted. It clears the recorded
  // calls and keeps the implementation.
  query.mockClear();
});

test('a worker is told what is held of him, and asks the server again only after a minute', async () => {
  sampleOf(ANDREI, atWork());
  sampleOf(ION, atWork());
  // OWN_SITE is also known to the server, whose name must replace 'old name'; 'yard' is known to
  // the phone alone and must be added.
  privacyAuditService.setWorkSites([
    { id: OWN_SITE, name: 'old name', radius: 1 },
    { id: 'yard', name: 'Depozit', radius: 80 },
  ]);
  const audit = (await privacyAuditService.runPrivacyAudit(ANDREI))!;
  expect(audit.summary).toMatchObject({ totalDataPoints: 1, dataPointsInsideBoundary: 1, privacyCompliant: true });
  expect(audit.workSites.map(({ name }) => name)).toEqual(
    expect.arrayContaining(['Reabilitare școală Titan', 'Depozit']),
  );
  expect(audit.workSites.map(({ name }) => name)).not.toContain('old name');

  const now = jest.spyOn(clock, 'now');
  // Taken after the audit, so the cache is at least 50 seconds old in the first check and at least
  // 70 in the second, on either side of the one-minute limit.
  const asked = Date.now();
  now.mockReturnValue(asked + 50_000);
  expect(await privacyAuditService.runPrivacyAudit(ANDREI)).toBe(audit);
  expect(query).toHaveBeenCalledTimes(1);
  now.mockReturnValue(asked + 70_000);
  await privacyAuditService.runPrivacyAudit(ANDREI);
  now.mockRestore();
  expect(query).toHaveBeenCalledTimes(2);
});

/** What happens on the phone while the next answer is on its way. */
function beforeNextAnswer(meanwhile: () => unknown): void {
  // Replaces one call only. The answer is fetched first, for whoever was signed in when it was
  // asked, and handed over after meanwhile has finished; that order is what makes it late.
  query.mockImplementationOnce(async (name: string, args: object) => {
    const answer = await createBackendClient(() => connection).query(name, { ...args });
    await meanwhile();
    return answer;
  });
}

test('a worker whose session is renewed meanwhile gets his answer all the same', async () => {
  // The token changes but the worker does not, so the answer still belongs to the session that
  // asked.
  beforeNextAnswer(() => useAuthStore.setState({ sessionToken: 'renewed' }));
  expect(await privacyAuditService.runPrivacyAudit(ANDREI)).toMatchObject({ workerId: ANDREI });
});

test('the next worker on this phone is never answered with the one before him, however late the answer comes', async () => {
  sampleOf(ANDREI, atWork());
  // The answer about ANDREI arrives when ION is already signed in and must be dropped, neither
  // returned nor cached.
  beforeNextAnswer(() => become(ION));
  expect(await privacyAuditService.runPrivacyAudit(ANDREI)).toBeNull();
  expect(await privacyAuditService.runPrivacyAudit(ANDREI)).toBeNull();
  expect(await privacyAuditService.getPrivacySummary(ION)).toMatchObject({ dataPointCount: 0 });
  // Without a token not even an audit asked for a moment ago may be shown.
  useAuthStore.setState({ sessionToken: null });
  expect(await privacyAuditService.runPrivacyAudit(ION)).toBeNull();
});

test('only his own requests are listed, and exports and erasures are refused by name', async () => {
  const request = { type: 'export', status: 'pending', requestedAt: 5 } as const;
  backend().change((db) => {
    db.insert('gdprRequests', { ...request, workerId: ION });
    // Two requests alike but for the worker and the note, so a list with the wrong owner's request
    // would show.
    db.insert('gdprRequests', { ...request, workerId: ANDREI, adminNotes: 'la birou' });
  });
  expect(await privacyAuditService.getMyGDPRRequests()).toEqual([
    { ...request, id: expect.any(String), processedAt: null, adminNotes: 'la birou' },
  ]);
  await expect(privacyAuditService.shareExportedData(ANDREI)).rejects.toThrow('gdpr_export_not_available');
  await expect(privacyAuditService.deleteAllWorkerData(ANDREI)).rejects.toThrow('gdpr_erasure_intake_not_available');
});

test('the report can be read aloud, and shortens the id', () => {
  // The missing newestData alone is enough to print no period, and the id has 13 characters, one
  // more than is printed whole.
  const audit: PrivacyAudit = {
    workerId: 'worker_123456',
    generatedAt: 0,
    summary: {
      totalDataPoints: 3,
      dataPointsInsideBoundary: 2,
      dataPointsOutsideBoundary: 1,
      oldestData: 1,
      newestData: null,
      privacyCompliant: false,
    },
    dataInventory: { workSessions: 1, locationHistory: 3, activitySamples: 0 },
    workSites: [],
    privacySettings: { geofenceRadius: 150, trackingEnabled: true, dataRetentionDays: 90 },
  };
  const lines = privacyAuditService.generateReadableReport(audit).split('\n');
  for (const line of [
    'ID Muncitor: work...3456',
    'CONFORMITATE GDPR: NU ✗',
    '- Perioada: Fără date',
    'Nicio zonă configurată',
  ])
    expect(lines).toContain(line);
  expect(lines.at(-1)).toBe('- Retenție date: 90 zile');
});

describe('the tests of privacy', () => {
  const away = { latitude: 45, longitude: 26 };
  // The changes are spread last, so a test can override the choice or the owner of an otherwise
  // valid consent.
  const consent = (changes: object) =>
    keyValue.setItem(
      '@tracking_consent',
      JSON.stringify({ accepted: true, timestamp: 1, owner: { companyId: COMPANY, workerId: ANDREI }, ...changes }),
    );

  test('find what was sensed away from the sites, and what is older than allowed', async () => {
    // One sample serves both checks: it lies away from the sites, and its age of 91 whole days
    // exceeds the allowed retention.
    sampleOf(ANDREI, away, clock.now() - 91 * DAY);
    expect(await testingService.testGeofenceCompliance()).toMatchObject({
      passed: false,
      details: '1 din 1 puncte sunt în afara zonelor de lucru',
      warnings: ['1 puncte în afara geofence-ului'],
    });
    expect(await testingService.testRetentionPolicy()).toMatchObject({
      passed: false,
      errors: ['Data retention exceeded'],
    });
  });

  test('find more positions than a visit needs', async () => {
    backend().change((db) => {
      const place = { worker: db.get('workers', ANDREI)!, project: db.get('projects', OWN_SITE)! };
      // The visit is placed a day back and lasts one second, which suffices to count as one
      // session.
      const at = clock.now() - DAY;
      const entry = openEntry(db, { ...place, source: 'manual', at, operationId: 'in' });
      closeEntry(db, entry, { at: at + 1000, operationId: 'out' });
    });
    // 101 points over one session give 101.0, just above the limit of 100. They lie at the site
    // and are fresh, so the other checks still pass.
    for (let point = 0; point < 101; point += 1) sampleOf(ANDREI, atWork());
    expect(await testingService.testDataMinimization()).toMatchObject({
      passed: false,
      details: 'Rata de colectare prea mare: 101.0 puncte per sesiune',
    });
    expect(await testingService.testWorkHoursOnly()).toMatchObject({ passed: true });
    expect(await testingService.testGeofenceCompliance()).toMatchObject({ passed: true });
    expect(await testingService.testRetentionPolicy()).toMatchObject({ passed: true });
  });

  // The texts are functions because the table is built before a worker is signed in, when the
  // token is not yet known. The second key is not among those scanned for passwords, hence its
  // empty logs.
  test.each([
    ['a password', '@offline_sync_queue', () => '{"password":"1"}', ['Verificat: @offline_sync_queue']],
    ["the session's token", '@any_other', () => `{"sent":"${useAuthStore.getState().sessionToken}"}`, []],
  ])('find %s in the open', async (_, key, text, logs) => {
    expect(await testingService.testDataEncryption()).toMatchObject({ passed: true });
    await keyValue.setItem(key, text());
    expect(await testingService.testDataEncryption()).toMatchObject({
      passed: false,
      logs,
      errors: ['Plaintext sensitive data found'],
    });
    // The setup before each test does not clear the phone's storage, so the planted text has to be
    // removed here.
    await keyValue.removeItem(key);
  });

  test("know the worker's own choice from that of a colleague", async () => {
    // Without a collected sample, a missing consent would pass and the colleague's case below
    // would prove nothing.
    sampleOf(ANDREI, atWork());
    await consent({});
    expect(await testingService.testConsentTracking()).toMatchObject({ passed: true });
    await consent({ accepted: false });
    // A refusal is a failed check but a readable record, so no error is listed.
    expect(await testingService.testConsentTracking()).toMatchObject({ passed: false, errors: [] });
    await consent({ owner: { companyId: COMPANY, workerId: ION } });
    expect(await testingService.testConsentTracking()).toMatchObject({ errors: ['No consent record found'] });
    await keyValue.setItem('@tracking_consent', '{');
    expect(await testingService.testConsentTracking()).toMatchObject({ errors: ['JSON parse error'] });
  });

  test('pass nothing that they could not look at, and a phone only lists them', async () => {
    // Stays in force for later calls, unlike the single replacement above, so a test added after
    // this one would need its own implementation.
    query.mockRejectedValue(new Error('down'));
    // The message shows that the checks really ran: the guard replaces their details, while the
    // error comes from the audit they failed to get.
    for (const { execute } of testingService.getAllScenarios().filter(({ category }) => category === 'privacy'))
      expect(await execute()).toMatchObject({
        passed: false,
        details: 'Testing disabled in production',
        errors: ['Privacy audit unavailable'],
      });
    expect(await testingService.runScenario('geofence-compliance')).toMatchObject({ passed: false, logs: [] });
  });
});
