/*
 * Runs the rollout gate service against the platform's key-value store: a verdict goes in, and
 * comes back through the same service, a new one or the raw stored text. The tests share one key,
 * which is emptied before each of them. A service keeps what it has loaded, so each test also
 * makes its own.
 */
import { keyValue } from '#platform/keyValue';
import { ReliabilityRolloutGateService } from './reliabilityRolloutGateService';

const KEY = '@reliability_rollout_gate_snapshot_v1';

beforeEach(() => keyValue.removeItem(KEY));

test('a verdict is brought into shape, kept, and never handed out itself', async () => {
  const service = new ReliabilityRolloutGateService();
  // ' HOLD ' becomes 'hold'; ' a' and 'a' trim to one 'a', while 3 and '' fall away; a list is no
  // record, so the metadata becomes null.
  const answer = await service.setLatestSnapshot({
    evaluatedAt: 5,
    recommendation: ' HOLD ',
    gateFailures: [' a', 'a', 3, ''],
    benchmarkRunId: '  ',
    metadata: ['a list'],
  });
  const expected = {
    benchmarkRunId: null,
    evaluatedAt: 5,
    recommendation: 'hold',
    gateFailures: ['a'],
    source: 'unknown',
    summaryPath: null,
    metadata: null,
  };
  expect(answer).toEqual(expected);
  // Were this list the service's own, 'mine' would turn up in the next read.
  answer!.gateFailures.push('mine');
  expect(await service.getLatestSnapshot()).toEqual(expected);
  // A new instance has nothing in memory, so this answer can only come from the store.
  expect(await new ReliabilityRolloutGateService().getLatestSnapshot()).toEqual(expected);
  await expect(service.setLatestSnapshot([])).rejects.toThrow('Invalid rollout gate snapshot payload.');
});

test.each([
  ['an older one', '{"evaluatedAt":4,"source":"seed"}', 'held'],
  ['one of the same time', '{"evaluatedAt":5,"source":"seed"}', 'seed'],
  ['one without a time, which counts as new', ' {"evaluatedAt":"4","source":"seed"} ', 'seed'],
  ['no JSON', '{', 'held'],
  ['a list', '[]', 'held'],
  ['an empty text', ' ', 'held'],
])('the build brings %s', async (_name, seed, source) => {
  const service = new ReliabilityRolloutGateService();
  // The held time is 5: a seed of 4 loses, one of 5 wins. The text "4" is no number, so that seed
  // gets the present time.
  await service.setLatestSnapshot({ evaluatedAt: 5, source: 'held' });
  expect(await service.applyBuildSnapshotSeed(seed)).toMatchObject({ source });
  expect(JSON.parse((await keyValue.getItem(KEY))!)).toMatchObject({ source });
});

test('a stored value that cannot be read counts as none', async () => {
  await keyValue.setItem(KEY, 'broken');
  const service = new ReliabilityRolloutGateService();
  // Health alone makes no verdict: there must be one to annotate.
  expect(await service.annotateSampleStoreHealth({ ok: true })).toBeNull();
  await service.setLatestSnapshot({ metadata: { run: 1 } });
  expect(await service.annotateSampleStoreHealth({ ok: true })).toMatchObject({
    metadata: { run: 1, sampleStoreHealth: { ok: true } },
  });
});
