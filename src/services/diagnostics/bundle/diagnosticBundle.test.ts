/*
 * Runs DiagnosticBundleService on a simulated phone and reads back what it saved, shared or wrote
 * into a run's directory. The first tests export without a manifest of a QA run, so the bundle
 * goes to a diag_ file; the block within a run enters one first and looks at that run's own files.
 * The signed-in worker and the phone are shared between tests, so beforeEach restores the worker
 * and the share sheet, removes saved bundles and makes a fresh service.
 */
import { fileURLToPath } from 'node:url';
import { phone } from '@simulator/testing/phone';
import { files } from '#platform/files';
import { offlineDb } from '@/database/asyncStorageDb';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore } from '@/store/authStore';
import { diagnosticsIncidentStore } from '../incidents/store';
import { qaRunStore } from '../qaRunStore';
import { runContextService } from '../runContext/runContextService';
import { truthSnapshotBuilder } from '../truth/truthSnapshotBuilder';
import { DiagnosticBundleService } from './diagnosticBundleService';
import { flushJournals } from './truth';

const diagnostics = () => `${files.documentsDirectory()}diagnostics/`;
const savedNames = async () => (await files.list(diagnostics())).filter((name) => name.startsWith('diag_'));
const user = (id: string) => ({ id, workerId: id, companyId: 'firm', name: id, role: 'manager' }) as never;
/**
 * Swaps the worker in place, with no sign-out between, which lets a test change the owner in the
 * middle of an export.
 */
const signIn = (id: string, sessionGeneration: number) =>
  useAuthStore.setState({
    user: user(id),
    workerId: id,
    isAuthenticated: true,
    sessionToken: `token-of-${id}`,
    sessionGeneration,
  });

let service: DiagnosticBundleService;
afterAll(() => flushJournals('test_end'));
beforeEach(async () => {
  signIn('worker-ana', 1);
  phone.share.setFailing(false);
  service = new DiagnosticBundleService();
  for (const name of (await files.exists(diagnostics())) ? await savedNames() : []) {
    // A listed name is plain text, while the file port decodes an address; encoding keeps a
    // percent sign in a name from being read as an escape.
    await files.remove(diagnostics() + encodeURIComponent(name));
  }
});

test('outside a run the bundle is saved and shared, and no source that fails keeps it back', async () => {
  // Reads of the key-value store fail through the whole export; the storage section then comes out
  // empty instead of the export rejecting.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', effect: 'fail' }]);
  const path = await service.exportBundle();
  phone.storage.setFaults([]);
  const { title, number } = phone.share.shared()[0]!;
  const text = await files.readText(path);
  expect(phone.share.textOf(number)).toBe(text);
  const { meta, storageSnapshot, auth } = JSON.parse(text);
  expect(title).toBe(`Kestrane Diagnostic ${meta.timestampISO}`);
  expect(storageSnapshot).toEqual({ keys: [], keyCount: 0 });
  expect(auth).toMatchObject({ workerId: 'w***na', sessionToken: true });

  phone.share.setFailing(true);
  await expect(service.exportBundle()).rejects.toThrow('Failed to open share dialog');
});

test('the health of everybody’s samples does not tell when a colleague came', async () => {
  const sqlite = { totalSamples: 2, unsyncedLocation: 0, unsyncedActivity: 0, pendingBackfill: 0 };
  // The real answer is taken before the spy is set, so the parts beside sqlite keep their true
  // shape; 5 and 9 must come out as null while the count of 2 stays.
  const health = {
    ...(await offlineDb.getSampleStoreHealth()),
    sqlite: { ...sqlite, oldestTimestamp: 5, newestTimestamp: 9 },
  };
  jest.spyOn(offlineDb, 'getSampleStoreHealth').mockResolvedValueOnce(health);
  const { automation } = await service.collectBundle();
  expect(automation.sampleStoreHealth).toMatchObject({
    sqlite: { totalSamples: 2, oldestTimestamp: null, newestTimestamp: null },
  });
});

test('what is too long for one text goes as the saved file', async () => {
  const bundle = await service.collectBundle();
  // 600,000 letters are twice what goes out as text; shareBundle has no saved path to pass on, so
  // the file is saved on the way.
  const long = { ...bundle, pontajConfig: { note: 'x'.repeat(600_000) } };
  await service.shareBundle(long);
  expect(phone.share.shared()[0]).toMatchObject({ fileName: `diag_${bundle.meta.timestamp}.json` });
});

test.each(['..', '../../evil', '%2e%2e%2Fevil', 'a/b c'])('the run id "%s" stays a part of a name', async (runId) => {
  const before = await files.list(files.documentsDirectory()!);
  // These ids have no manifest, so the artifacts are skipped and the bundle is saved in spite of
  // skipShare.
  const { savedBundlePath } = await service.exportBundleWithResult(runId, { skipShare: true });
  expect(await savedNames()).toEqual([expect.stringMatching(/^diag_[^/]+_\d{13}\.json$/)]);
  // fileURLToPath decodes the address and resolves dot segments, so the comparison is between real
  // paths and not between spellings.
  expect(fileURLToPath(savedBundlePath!).startsWith(fileURLToPath(diagnostics()))).toBe(true);
  expect(JSON.parse(await files.readText(savedBundlePath!)).meta.testRunId).toBe(runId);
  expect((await files.list(files.documentsDirectory()!)).sort()).toEqual(
    [...new Set([...before, 'diagnostics'])].sort(),
  );
});

test('another worker who signs in meanwhile ends the export, and nothing is shared', async () => {
  const shares = phone.share.shared().length;
  // The switch happens inside the collection, after the export has taken hold of its owner. The
  // builder's own error does not surface; the export ends with the change of owner.
  const build = jest.spyOn(truthSnapshotBuilder, 'build').mockImplementationOnce(async () => {
    signIn('worker-bogdan', 2);
    throw new Error('too late');
  });
  await runContextService.ensureRuntimeSession();
  await expect(service.exportBundle()).rejects.toThrow('runtime_health_auth_scope_changed');
  expect(build).toHaveBeenCalled();
  expect(phone.share.shared()).toHaveLength(shares);
  expect(await savedNames()).toEqual([]);
});

describe('within a QA run', () => {
  const RUN = 'run-7';
  const readRun = async (path: string | null) => JSON.parse(await files.readText(path!));
  beforeEach(() => runContextService.ensureRunForUrl(`kestrane://qa?runId=${RUN}&qa_scenario=check`, 'qa_route'));

  test('its directory receives both artifacts, and a later failure takes them away', async () => {
    const result = await service.exportBundleWithResult(RUN, { skipShare: true });
    expect(result).toMatchObject({
      artifactExportStatus: 'written',
      savedBundlePath: null,
      runId: RUN,
      failedStage: null,
    });
    const bundle = await readRun(result.bundleArtifactPath);
    // The manifest inside the bundle was read while the export was still going on, hence started;
    // the one on disk moves on to written.
    expect(bundle).toMatchObject({
      schemaVersion: 'wave_a_bundle_v1',
      manifest: { artifactExport: { status: 'started' } },
    });
    expect(await readRun(result.truthSnapshotPath)).toEqual(bundle.truthSnapshot);
    expect((await qaRunStore.readManifest(RUN))?.artifactExport.status).toBe('written');
    expect(await files.readText(result.eventLogPath!)).toContain('"artifact_export_completed"');

    // The first finalize is that of the truth snapshot, and null is how the store says it could
    // not write. The second export uses the same file names, so its cleanup removes what the first
    // one left.
    jest.spyOn(qaRunStore, 'finalizeStagedArtifact').mockResolvedValueOnce(null);
    const failed = await service.exportBundleWithResult(RUN, { skipShare: true });
    expect(failed).toMatchObject({ artifactExportStatus: 'failed', errorCode: 'truth_snapshot_finalize_failed' });
    expect([await files.exists(result.truthSnapshotPath!), await files.exists(result.bundleArtifactPath!)]).toEqual([
      false,
      false,
    ]);
    expect((await qaRunStore.readManifest(RUN))?.artifactExport).toMatchObject({
      status: 'failed',
      failedStage: 'write_truth_snapshot',
    });
  });

  test('what an export finds wrong is noted once', async () => {
    const capture = jest.spyOn(diagnosticsIncidentStore, 'captureIncident');
    await service.exportBundleWithResult(RUN, { skipShare: true });
    // The collected bundle already carries a snapshot, so writing the artifacts builds no second
    // one and captures no incident again.
    expect(capture.mock.calls.map(([found]) => found.class)).toEqual(['tracking_engine_blocked']);
  });

  test("two exports at once do not take away each other's files", async () => {
    const exports = [1, 2].map(() => service.exportBundleWithResult(RUN, { skipShare: true }));
    const results = await Promise.all(exports);
    expect(results.map(({ artifactExportStatus }) => artifactExportStatus)).toEqual(['written', 'written']);
    const log = await files.readText((await qaRunStore.materializeEventLog(RUN))!);
    const steps = [...log.matchAll(/"artifact_export_(\w+)"/g)].map(([, step]) => step);
    // The run's log may hold steps of earlier tests, so the last four count. Overlapping exports
    // would give started, started.
    expect(steps.slice(-4)).toEqual(['started', 'completed', 'started', 'completed']);
  });

  test('a snapshot that is built only for the run is as clean as the bundle', async () => {
    const bundle = service.sanitizeBundle(await service.collectBundle());
    const left = {
      workerId: 'worker-bogdan',
      projectId: 'p',
      projectName: 'Podul lui Bogdan',
      date: '',
      checkInTime: 5,
    };
    // Set after the collection, so the colleague's session can reach the files only through the
    // snapshot built while writing; the null below forces that build.
    timeTrackingService.activeSession = left;
    const { qaTruthSnapshot: _none, ...diagnosticData } = bundle.diagnosticData;
    const bare = { ...bundle, diagnosticData: { ...diagnosticData, qaTruthSnapshot: null } };
    const { truthSnapshotPath, bundleArtifactPath } = await service.writeWaveARunArtifacts(RUN, bare);
    for (const path of [truthSnapshotPath, bundleArtifactPath]) {
      expect(await files.readText(path!)).not.toMatch(/worker-ana|Podul lui Bogdan/);
    }
    timeTrackingService.activeSession = null;
  });

  test("a failed collection is the run's failure, on one short line", async () => {
    // The rejection lasts because the service is asked twice. The text is 2 letters, one space
    // once the whitespace shrinks, and 300 more, so 303 are cut to 240.
    jest
      .spyOn(service as { collectBundle: unknown }, 'collectBundle' as never)
      .mockRejectedValue(new Error(`no\n ${'x'.repeat(300)}`) as never);
    const result = await service.exportBundleWithResult(RUN);
    expect(result).toMatchObject({
      artifactExportStatus: 'failed',
      failedStage: 'collect_bundle',
      errorCode: 'collect_bundle',
    });
    expect(result.errorMessage).toHaveLength(240);
    await expect(service.exportBundle(RUN)).rejects.toThrow(/^no x+$/);
  });
});
