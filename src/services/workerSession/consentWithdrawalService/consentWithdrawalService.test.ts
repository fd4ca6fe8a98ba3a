/*
 * Drives the withdrawal queue with a deliver function in place of the server, and checks which
 * tokens reach it, in what order, and what is still pending afterwards. Some tests put raw texts
 * into keyValue first, or read its files, to check the stored form as well. Storage outlives a
 * service, so it is emptied before each test.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { keyValue } from '#platform/keyValue';
import { phonePath } from '@/platform/node/phoneFolder';
import { ConsentWithdrawalService, type WithdrawalOutcome } from '.';

const QUEUE = '@consent_withdrawal_pending_v2';
const SINGLE = '@consent_withdrawal_pending_v1';
const ana = { companyId: 'firm', workerId: 'ana' };
const dan = { companyId: 'firm', workerId: 'dan' };

let service: ConsentWithdrawalService;

beforeEach(async () => {
  service = new ConsentWithdrawalService();
  await keyValue.multiRemove(await keyValue.getAllKeys());
});

/** A server that answers by token, and writes down what it got. */
function server(outcomes: Record<string, WithdrawalOutcome> = {}) {
  const received: string[] = [];
  const deliver = async (token: string) => {
    received.push(token);
    return outcomes[token] ?? 'delivered';
  };
  return { received, deliver };
}

test('the newest withdrawal of each owner is delivered, once', async () => {
  await service.enqueue(' a1 ', ana);
  await service.enqueue('d1', dan);
  await service.enqueue('a2', ana);
  await service.enqueue('nobody');
  await service.enqueue('nobody');
  await service.enqueue('  ', ana);
  await expect(service.enqueue('x', { companyId: 'firm', workerId: ' ana' })).rejects.toThrow(
    'withdrawal_owner_invalid',
  );

  // Ana's a2 took the place of a1 and went to the end, behind d1. As d1 is answered with "retry"
  // it stays, so the second flush sends it alone and the list ends with d1 again.
  const { received, deliver } = server({ d1: 'retry' });
  const first = service.flushPending(null, deliver);
  expect(service.flushPending('other', deliver)).toBe(first);
  expect(await first).toBe(false);
  expect(await service.flushPending(null, deliver)).toBe(false);
  expect(received).toEqual(['d1', 'a2', 'nobody', 'd1']);
});

test('a token that the server refuses waits for a newer one of the same worker', async () => {
  await service.enqueue('old', ana);
  const { received, deliver } = server({ old: 'terminal' });
  // Dan's token is not lent to ana's entry, so "old" is sent, refused and marked terminal. The
  // next flush has ana's own token and sends "new" without trying "old" again.
  await service.flushPending('of dan', deliver, dan);
  await service.flushPending('new', deliver, ana);
  expect(await service.hasPending()).toBe(false);
  expect(received).toEqual(['old', 'new']);

  await service.enqueue('old', ana);
  // Here the refusal comes while ana's token is at hand: the entry takes over "newer", but is sent
  // with it only in the next flush.
  await service.flushPending('newer', deliver, ana);
  expect(received).toEqual(['old', 'new', 'old']);
  expect(await service.flushPending('newer', deliver, ana)).toBe(true);
  expect(received.at(-1)).toBe('newer');
});

test('a withdrawal replaced while another is delivered is not sent', async () => {
  await service.enqueue('d1', dan);
  await service.enqueue('a1', ana);
  const received: string[] = [];
  await service.flushPending(null, async (token) => {
    received.push(token);
    // The flush has already listed a1, but looks each entry up by id and token before sending. The
    // entry for a2 has a new id, so a1 is no longer found and a2 waits for the next flush.
    if (token === 'd1') await service.enqueue('a2', ana);
    return 'delivered';
  });
  expect(received).toEqual(['d1']);
  expect(await service.hasPendingOf(ana)).toBe(true);
});

test('a newer choice waits for the delivery under way, and ends those that wait', async () => {
  await service.enqueue('d1', dan);
  await service.enqueue('a1', ana);
  const order: string[] = [];
  const flushed = service.flushPending(null, async (token) => {
    order.push(token);
    await new Promise((resume) => setTimeout(resume, 20));
    order.push(`${token} delivered`);
    return 'delivered';
  });
  // Waits until d1 is on its way; a choice sent earlier could go before it. The choice then queues
  // ahead of a1, and removes it before its turn.
  while (order.length === 0) await new Promise((resume) => setTimeout(resume, 1));
  await service.replaceBy(
    'a1',
    ana,
    () => true,
    async () => order.push('accepted'),
  );
  await flushed;
  expect(order).toEqual(['d1', 'd1 delivered', 'accepted']);
});

test('withdrawals of earlier versions are taken over without their tokens in the open', async () => {
  const entry = { id: 'e-1', sessionToken: 'listed', timestamp: 5 };
  await keyValue.setItem(QUEUE, JSON.stringify({ version: 2, entries: [entry] }));
  await keyValue.setItem(SINGLE, JSON.stringify({ sessionToken: 'single', timestamp: 6 }));
  // "retry" keeps both, so the second flush has to find their tokens in the secure store.
  const { received, deliver } = server({ listed: 'retry', single: 'retry' });
  await service.flushPending(null, deliver);
  expect(received).toEqual(['listed', 'single']);
  expect(await keyValue.getItem(SINGLE)).toBeNull();
  expect(await keyValue.getItem(QUEUE)).not.toMatch(/listed|single/);
  await service.flushPending(null, deliver);
  expect(received).toEqual(['listed', 'single', 'listed', 'single']);
});

test.each([
  ['no JSON', '{'],
  ['another version', JSON.stringify({ version: 3, entries: [] })],
  [
    'a damaged entry',
    JSON.stringify({
      version: 2,
      entries: [{ id: 'e-1', sessionToken: 'sound', timestamp: 5 }, { sessionToken: 'lost' }],
    }),
  ],
])('a queue with %s holds up nothing but itself', async (_case, text) => {
  await keyValue.setItem(QUEUE, text);
  const { received, deliver } = server();
  expect(await service.flushPending(null, deliver)).toBe(false);
  expect(await service.hasPending()).toBe(true);
  expect(await keyValue.getItem(QUEUE)).toBe(text);

  // Enqueuing repairs the queue, which flushing does not. The entry "lost" has no id and is
  // dropped, while "sound" survives and goes out before a1.
  await service.enqueue('a1', ana);
  expect(await service.flushPending(null, deliver)).toBe(true);
  expect(received).toEqual(text.includes('sound') ? ['sound', 'a1'] : ['a1']);
  expect(await keyValue.getItem(`${QUEUE}_damaged`)).not.toMatch(/sound|lost/);
});

test('what a colleague withdrew stays sealed when the next worker of the phone withdraws, too', async () => {
  await service.enqueue('a1', ana);
  await keyValue.sealWhere(() => true);
  await keyValue.sealWhere(() => false);
  await service.enqueue('d1', dan);
  const folder = phonePath('keyValue');
  const texts = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
  // The look-behind picks the worker names that are readable in the files: ana's name here would
  // mean that dan's withdrawal wrote hers out in the open again.
  expect(texts.join().match(/(?<="workerId":")\w+/g)).toEqual(['dan']);
  expect([await service.hasPendingOf(ana), await service.hasPendingOf(dan)]).toEqual([true, true]);
});

test('the queue takes 32 withdrawals', async () => {
  for (let worker = 0; worker < 32; worker += 1)
    await service.enqueue('t', { companyId: 'firm', workerId: `w${worker}` });
  await expect(service.enqueue('a1', ana)).rejects.toThrow('withdrawal_queue_full');
  // w0 replaces its own entry: 31 others remain, which is below 32, so it fits into a full queue.
  await service.enqueue('again', { companyId: 'firm', workerId: 'w0' });
});
