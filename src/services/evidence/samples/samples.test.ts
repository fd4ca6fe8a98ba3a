import '@simulator/testing/coreOnBoard';
import '@/services/offlineSync/testing/backendAddress';
import { ConvexError } from 'convex/values';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { convex } from '@/services/foundation/convex';
import { useAuthStore } from '@/store/authStore';
import { ANDREI, COMPANY, HOUR, ION, withEvidence } from '../testing';
import { assertSampleBatchReceiptCoversAllRows, type SampleChannel } from './answers';

type Sample = Record<string, unknown>;

const world = withEvidence();
const DEAD_LETTERS = '@sample_sync_dead_letter_v1';
const HOLD = new ConvexError({ code: 'sensor_privacy_hold', recoverable: true });

const send = () => world.engine.syncLocationSamples();
const unsent = async () => (await offlineDb.getUnsyncedLocationSamples(200, COMPANY)).length;
const deadLetters = async () => JSON.parse((await keyValue.getItem(DEAD_LETTERS)) ?? '[]');

/** Lets a test fail a batch on its way; answers the sizes of the batches that were tried. */
function onEachBatch(meet: (samples: Sample[]) => unknown): number[] {
  const sizes: number[] = [];
  const { mutation } = convex;
  jest.spyOn(convex, 'mutation').mockImplementation(async (name, args) => {
    const samples = args!.samples as Sample[];
    sizes.push(samples.length);
    const failure = await meet(samples);
    if (failure) throw failure;
    return mutation(name, args);
  });
  return sizes;
}

const holds = (samples: Sample[], id: string) => samples.some((sample) => sample.mobileRecordId === id);

beforeEach(async () => {
  Object.defineProperty(world.engine, 'offlineV2Store', { value: null });
  await keyValue.removeItem(DEAD_LETTERS);
});

test('without the ledger, the samples of authorised hours go in batches that suit the network', async () => {
  await world.addSample(world.shiftStart - 3 * HOUR);
  await world.addSample(world.shiftStart - 1, {
    latitude: 0,
    longitude: 0,
    time_entry_id: 'local_1',
    motion_metrics: JSON.stringify({ decisionConfidence: { class: 'weak', factors: ['a', ' ', 'b'] }, secret: 1 }),
  });
  await world.addSamples(49);
  world.engine.lastNetworkClass = 'cellular';
  const sizes = onEachBatch(() => null);
  expect(await send()).toEqual({ synced: 50 });
  expect([sizes, await unsent()]).toEqual([[46, 4], 1]);
  const [first] = world.received('locationSample');
  expect(first).toMatchObject({ hasGps: false, localTimeEntryId: 'local_1', mobileSegmentId: 'local_1' });
  expect([first.latitude, first.motionMetrics]).toEqual([undefined, { reason: 'decision_confidence:weak:a,b' }]);
});

test('a bad sample is singled out and noted without the token, and gets another chance after a healthy pass', async () => {
  const ids = await world.addSamples(8);
  const token = useAuthStore.getState().sessionToken!;
  let refusal: Error | null = new Error(`ArgumentValidationError {sessionToken: "${token}"} 500 ${'x '.repeat(300)}`);
  const sizes = onEachBatch((samples) => holds(samples, ids[2]) && refusal);
  expect(await send()).toEqual({ synced: 7, error: '1 location samples moved to dead-letter' });
  expect(sizes).toEqual([8, 4, 2, 2, 1, 1, 4]);
  const [{ sampleId, reason }] = await deadLetters();
  expect([sampleId, reason.length, reason.includes(token)]).toEqual([ids[2], 300, false]);

  refusal = null;
  await world.addSample(world.shiftStart + HOUR);
  for (let pass = 0; pass < 3; pass += 1) await send();
  expect([world.received('locationSample').length, await deadLetters()]).toEqual([9, []]);
});

test('a sample whose dead letter cannot be written stays unsent', async () => {
  await world.addSamples(1);
  onEachBatch(() => new Error('no'));
  jest.spyOn(keyValue, 'update').mockRejectedValue(new Error('disk'));
  expect([await send(), await unsent()]).toEqual([{ synced: 0, error: 'disk' }, 1]);
});

test.each<[string, Error, number[], number]>([
  ['the network', new Error('Network request failed'), [4, 4, 4], 4],
  [
    'a revoked session',
    new ConvexError({ code: 'invalid_session', sessionCode: 'session_revoked', recoverable: false }),
    [4, 4],
    4,
  ],
  ['a hold on everything', new ConvexError({ code: 'sensor_privacy_hold', recoverable: false }), [4], 4],
  ['a refusal for good', new ConvexError({ code: 'worker_inactive', recoverable: false }), [4], 0],
  ['a batch too large', new ConvexError({ code: 'batch_too_large', recoverable: false }), [4, 2, 1, 1, 2, 1, 1], 0],
])('what %s does to four samples', async (_, failure, tried, left) => {
  await world.addSamples(4);
  const sizes = onEachBatch(() => failure);
  expect(await send()).toEqual({ synced: 0, error: expect.any(String) });
  expect([sizes, await unsent(), (await deadLetters()).length]).toEqual([tried, left, 4 - left]);
});

test('a backend that names its limit, and knows no identity fields, gets what it can take', async () => {
  await world.addSamples(24);
  await world.addSample(world.shiftStart + HOUR, { operation_id: 'op' });
  const sizes = onEachBatch((samples) => {
    if (samples.length > 20) return new Error('Maximum 20 samples per batch');
    return (
      samples.some((sample) => sample.operationId) && new Error('ArgumentValidationError: extra field `operationId`')
    );
  });
  expect([await send(), sizes]).toEqual([{ synced: 25 }, [25, 20, 5, 5]]);
});

test('a held sample is passed over; the others go singly, sixteen requests a pass, until the scan starts again', async () => {
  const ids = await world.addSamples(20);
  const sizes = onEachBatch((samples) => holds(samples, ids[0]) && HOLD);
  expect(await send()).toEqual({ synced: 14, error: 'evidence_budget_deferred' });
  expect([await send(), await send()]).toEqual([{ synced: 5 }, { synced: 0 }]);
  expect(sizes.splice(0)).toEqual([20, ...Array(20).fill(1)]);

  await world.addSample(world.shiftStart + HOUR);
  expect([await send(), sizes]).toEqual([{ synced: 1, error: 'sensor_privacy_hold' }, [2, 1, 1]]);
});

test('a sample that is stored behind later ones that have gone does not wait for a quiet pass', async () => {
  for (const minutes of [10, 5, 20]) {
    await world.addSample(world.shiftStart + minutes * 60_000);
    await world.addSample(world.shiftStart + HOUR + minutes * 60_000);
    expect(await send()).toEqual({ synced: 2 });
  }
});

test.each([
  ['evidence_budget_deferred', () => void Object.assign(world, { monotonic: world.monotonic + 8000 })],
  ['evidence_owner_changed', () => world.signIn(ANDREI)],
])('an answer that comes after %s marks nothing', async (error, meanwhile) => {
  await world.addSamples(2);
  onEachBatch(meanwhile);
  expect([await send(), await unsent()]).toEqual([{ synced: 0, error }, 2]);
  expect(world.received('locationSample', ANDREI)).toEqual([]);
});

test('two pages of samples that may not go are passed over in one pass, and the next goes on behind them', async () => {
  await world.addSamples(400, world.shiftStart - 3 * HOUR);
  await world.addSamples(1);
  expect([await send(), await send()]).toEqual([{ synced: 0 }, { synced: 1 }]);
});

test('as activity, a sample that belongs to nothing is settled without being sent', async () => {
  await world.addSample(world.shiftStart, { project_id: null });
  await world.addSample(world.shiftStart + 1, { project_id: null, session_id: 's', steps_since_last: -2 });
  expect(await world.engine.syncActivitySnapshots()).toEqual({ synced: 2 });
  expect(world.received('activitySample', ION)).toMatchObject([
    { mobileSessionId: 's', steps: 0, activityType: 'unknown' },
  ]);
});

test.each<[SampleChannel, unknown, string | null]>([
  ['location', { inserted: 48, skippedDuplicates: ['a', 'b'], errors: [] }, null],
  ['location', { synced: 50 }, null],
  ['activity', { synced: 50, inserted: 10, accepted: 49 }, null],
  ['location', { synced: 50, inserted: 10 }, 'accepted 10/50 samples'],
  ['location', { inserted: 49, skippedDuplicates: [''] }, 'invalid skippedDuplicates list'],
  ['location', { inserted: '50' }, 'invalid inserted count'],
  ['location', { inserted: 50, total: 49 }, 'submitted count does not match this batch'],
  ['location', { inserted: 50, accepted: 49 }, 'inconsistent accepted count'],
  ['activity', { inserted: 50, errors: ['x'] }, 'reported item errors'],
  ['location', {}, 'missing accepted count'],
  ['location', [], 'missing aggregate confirmation'],
])('a receipt for 50 %s samples: %j', (channel, receipt, detail) => {
  const check = expect(() => assertSampleBatchReceiptCoversAllRows(channel, receipt, 50));
  if (detail) check.toThrow(`partial_${channel}_sample_receipt: ${detail}`);
  else check.not.toThrow();
});
