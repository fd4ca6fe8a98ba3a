/*
 * Checks how a window of outbox rows is cut into batches, with a fake store and an engine whose
 * preparing and pushing are replaced. Rows are described by a list of kinds, and a row's place in
 * that list is its outbox id, so expected batches read as numbers. The fakes write down what was
 * claimed, pushed, released and stranded, and the tests compare these lists. A sign-in has to come
 * first, because without a session token nothing would be batched.
 */
import type { OfflineV2Store, OutboxRowV2 } from '@/database/offlineV2';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { captureSession } from '@/store/signedIn';
import { OfflineSyncService } from '../offlineSyncService';
import { sendInBatches } from './batchPhase';
import type { ReceiptBatchRowOutcome } from './batchPush';
import type { PreparedOfflineV2ReceiptItem } from './preparation';

const OWNER = { companyId: 'company', workerId: 'worker' };

/**
 * 'taken' shows up only at the claim; 'other company', 'alone' and 'stranded' already decide while
 * a run is collected, and 'ready' passes both.
 */
type Kind = 'ready' | 'other company' | 'alone' | 'stranded' | 'taken';

/** What happens to rows of these kinds, by their numbers. */
async function send(kinds: Kind[]) {
  const rows = kinds.map((_, n) => ({ outboxId: `${n}`, operationId: `op${n}`, entryId: 'visit' }) as OutboxRowV2);
  const kindOf = ({ outboxId }: OutboxRowV2) => kinds[Number(outboxId)]!;
  const batches: string[] = [];
  const claims: string[] = [];
  const released: string[] = [];
  const stranded: string[] = [];
  const store = {
    // The claim is all or nothing, so one 'taken' row refuses the whole batch and none of its ids
    // are noted.
    claimOutboxBatch: async (batch: OutboxRowV2[]) => {
      const ids = batch.map(({ outboxId }) => outboxId);
      const claimed = ids.every((id) => kinds[Number(id)] !== 'taken');
      if (claimed) claims.push(...ids);
      return { claimed, changes: ids.length };
    },
    markOutboxRetry: async ({ outboxId }: { outboxId: string }) => void released.push(outboxId),
    settleOutboxBatch: async () => undefined,
  };
  const engine = new OfflineSyncService();
  Object.assign(engine, {
    async prepareOfflineV2ReceiptItem({ item }: { item: OutboxRowV2 }) {
      const kind = kindOf(item);
      if (kind === 'alone') return null;
      if (kind === 'stranded') {
        // Noted at each preparation, so a row that is prepared twice appears twice and the seeded
        // test catches it.
        stranded.push(item.outboxId);
        return { stranded: true };
      }
      return { item, operation: { payload: {} }, effectiveCompanyId: kind === 'other company' ? 'other' : 'company' };
    },
    async pushPreparedOfflineV2ReceiptBatch({ preparedItems }: { preparedItems: PreparedOfflineV2ReceiptItem[] }) {
      const ids = preparedItems.map(({ item }) => item.outboxId);
      batches.push(ids.join(' '));
      const outcome: ReceiptBatchRowOutcome = { kind: 'accepted', result: { serverEntryId: 's' } };
      return new Map(ids.map((id) => [id, outcome]));
    },
  });
  const result = { pushed: 0, errors: [], checkoutObserved: false };
  const sent = await sendInBatches(
    engine,
    {
      store: store as unknown as OfflineV2Store,
      session: captureSession(),
      ...OWNER,
      result,
      kioskOnly: false,
      unsent: new Set(),
    },
    rows,
  );
  return { batches, sent: [...sent], claims, released, stranded, pushed: result.pushed };
}

beforeAll(async () => {
  await sessionStoreStarted();
  signIn({ ...OWNER, sessionGeneration: 1 });
  jest.spyOn(releaseRuntimeEvidenceService, 'append').mockResolvedValue();
});

test.each<[string, Kind[], string[]]>([
  ['one row is no batch', ['ready'], []],
  ['neighbours travel together', ['ready', 'ready', 'ready'], ['0 1 2']],
  ['a row that must go alone parts them', ['ready', 'ready', 'alone', 'ready', 'ready'], ['0 1', '3 4']],
  ['a single row between two such rows goes alone', ['alone', 'ready', 'alone', 'ready', 'ready'], ['3 4']],
  ['companies never share a call', ['ready', 'ready', 'other company', 'other company'], ['0 1', '2 3']],
  ['the first of a company is not left out', ['ready', 'other company', 'other company'], ['1 2']],
  ['stranded rows are passed over', ['ready', 'stranded', 'ready'], ['0 2']],
  ['at most 25 at once', Array<Kind>(28).fill('ready'), [[...Array(25).keys()].join(' '), '25 26 27']],
])('%s', async (_, kinds, batches) => {
  expect((await send(kinds)).batches).toEqual(batches);
});

// Rows 0 to 2 form one run whose claim is refused, so it is not pushed; the walk goes on at row 3,
// and rows 4 and 5 still travel together. Nothing is released, because nothing of that run was
// claimed.
test('when somebody else holds one row, the others of its run go alone', async () => {
  expect(await send(['ready', 'taken', 'ready', 'alone', 'ready', 'ready'])).toMatchObject({
    batches: ['4 5'],
    sent: ['4', '5'],
    claims: ['4', '5'],
    released: [],
  });
});

test('whatever rows come together, the window ends and sends none of them twice', async () => {
  // 'ready' stands three times among the seven choices, so that runs long enough for a batch come
  // up often.
  const choices: Kind[] = ['ready', 'ready', 'ready', 'other company', 'alone', 'stranded', 'taken'];
  for (let seed = 1; seed <= 300; seed += 1) {
    let state = seed;
    const next = (limit: number) => {
      // Fixed seeds give the same rows on each run, so a failure can be repeated. Seed 1 gives
      // state 48271, and 48271 % 12 is 7, so its window has seven rows.
      state = (state * 48_271) % 2_147_483_647;
      return state % limit;
    };
    const kinds = Array.from({ length: next(12) }, () => choices[next(choices.length)]!);
    const { batches, sent, stranded, pushed } = await send(kinds);
    const travelled = batches.flatMap((ids) => ids.split(' '));
    expect(new Set(travelled).size).toBe(travelled.length);
    expect(new Set(stranded).size).toBe(stranded.length);
    expect([...sent].sort()).toEqual([...travelled].sort());
    expect(pushed).toBe(travelled.length);
  }
});
