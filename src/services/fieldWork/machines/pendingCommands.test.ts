/*
 * Tests the store that keeps one pending command per machine in two copies, a main one and a
 * backup. Loading mends one copy from the other, preparing keeps the first command, and
 * acknowledging removes both. Most tests lay texts straight into the two keys or read them back,
 * so they check what is really stored as well as what is answered.
 */
import '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import type { SiteMachineCommand } from './command';
import { siteMachineCommandStorageKey, siteMachinePendingCommands as store } from './pendingCommands';

/**
 * The colon and slash in the equipment id are there to show that the key encodes them.
 */
const SCOPE = { companyId: 'firm', workerId: 'chief', equipmentId: 'a:b/c' };
const KEY = '@site_machine_command_v1:firm:chief:a%3Ab%2Fc';
const KEYS = [KEY, `${KEY}:backup`];
const YES = { id: 'yes', replayed: false };
const UNREADABLE = 'site_machine_command_unreadable';

/**
 * The changes come last and are loosely typed, so a test can also build a command that breaks the
 * rules.
 */
const command = (changes: object = {}): SiteMachineCommand => ({
  ...SCOPE,
  version: 1,
  projectId: 'site',
  door: 'hours',
  operationId: 'one',
  idempotencyKey: 'one',
  payload: { occurredAt: 1, hoursUsed: 24 },
  confirmation: null,
  ...changes,
});
const text = (changes?: object) => JSON.stringify(command(changes));
const ANOTHER = { operationId: 'two', idempotencyKey: 'two' };
/**
 * The same command before and after its confirmation.
 */
const [WAITING, CONFIRMED] = [text(), text({ confirmation: YES })];
const stored = () => Promise.all(KEYS.map((key) => keyValue.getItem(key)));

/**
 * A null leaves that place empty.
 */
async function lay(texts: (string | null)[]): Promise<void> {
  for (const [place, copy] of texts.entries()) if (copy !== null) await keyValue.setItem(KEYS[place]!, copy);
}

beforeEach(() => keyValue.multiRemove(KEYS));
afterEach(() => jest.restoreAllMocks());

test('a scope needs three ids', () => {
  expect(siteMachineCommandStorageKey(SCOPE)).toBe(KEY);
  // A blank id, and one that is a single character over the limit of 768.
  for (const workerId of [' ', 'x'.repeat(769)]) {
    expect(() => siteMachineCommandStorageKey({ ...SCOPE, workerId })).toThrow('site_machine_command_scope_required');
  }
});

// Each row gives the main copy, the backup and the text both must hold afterwards. A missing or
// torn copy is replaced by the other, and a confirmed copy wins from either place.
test.each([
  [WAITING, null, WAITING],
  [null, WAITING, WAITING],
  ['{"torn', WAITING, WAITING],
  [JSON.stringify(command(), null, 1), WAITING, WAITING],
  [WAITING, CONFIRMED, CONFIRMED],
  [CONFIRMED, WAITING, CONFIRMED],
])('one copy mends the other (%#)', async (primary, backup, kept) => {
  await lay([primary, backup]);
  expect(await store.load(SCOPE)).toEqual(JSON.parse(kept));
  // Loading also writes: both places end with the same text, even where only the spacing differed.
  expect(await stored()).toEqual([kept, kept]);
});

// A torn main copy could be mended, but one that parses and is no valid command blocks the store,
// even beside a good backup. Two sound copies that name different operations or different
// confirmations are refused with codes of their own.
test.each([
  [null, '{"torn', UNREADABLE],
  ['null', WAITING, UNREADABLE],
  [text({ workerId: 'other' }), WAITING, UNREADABLE],
  [text({ version: 2 }), WAITING, UNREADABLE],
  [text({ more: 1 }), WAITING, UNREADABLE],
  [WAITING, text(ANOTHER), 'site_machine_command_copies_conflict'],
  [CONFIRMED, text({ confirmation: { ...YES, id: 'no' } }), 'site_machine_confirmation_changed'],
])('what cannot be trusted is neither used nor overwritten (%#)', async (primary, backup, code) => {
  await lay([primary, backup]);
  await expect(store.prepare(SCOPE, command(ANOTHER))).rejects.toThrow(code);
  expect(await stored()).toEqual([primary, backup]);
});

// Among the limits: 24.01 hours is over 24, "ab " has two characters once trimmed, and 501 is one
// over a release note's 500. The last row is a sound command in itself, but a new one may not
// arrive already confirmed.
test.each([
  { payload: { occurredAt: 1 } },
  { payload: { occurredAt: 1, hoursUsed: 24.01 } },
  { payload: { occurredAt: 1, hoursUsed: '7' } },
  { payload: { occurredAt: 1, hoursUsed: 1, notes: null } },
  { door: 'defect', payload: { reason: 'ab ', occurredAt: 1, expectedRevision: 0 } },
  { door: 'release', payload: { note: 'x'.repeat(501) } },
  { door: 'keep', payload: { note: '' } },
  { door: 'constructor', payload: {} },
  { idempotencyKey: 'two' },
  { confirmation: YES },
])('a command that breaks a rule is not kept (%#)', async (changes) => {
  await expect(store.prepare(SCOPE, command(changes))).rejects.toThrow(UNREADABLE);
  expect(await stored()).toEqual([null, null]);
});

test('of two commands at once the first is kept, and only its confirmation ends it', async () => {
  const answers = await Promise.all([store.prepare(SCOPE, command()), store.prepare(SCOPE, command(ANOTHER))]);
  // The second caller gets the first command back, not an error, so a caller has to compare the
  // answer with what it asked for.
  expect(answers).toEqual([command(), command()]);
  await expect(store.acknowledge(SCOPE, command(ANOTHER), YES)).rejects.toThrow('site_machine_command_changed');
  await store.acknowledge(SCOPE, command(), YES);
  // Acknowledging again succeeds although nothing is stored any more, so a repeat does no harm.
  await store.acknowledge(SCOPE, command(), YES);
  expect(await stored()).toEqual([null, null]);
});

test('an end between the two removals leaves a command that is known to be confirmed', async () => {
  await store.prepare(SCOPE, command());
  // Taken before the spy is set, so that the first removal really happens.
  const remove = keyValue.removeItem.bind(keyValue);
  // The first removal works and the second fails, as if the app had ended between them.
  jest.spyOn(keyValue, 'removeItem').mockImplementationOnce(remove).mockRejectedValueOnce(new Error('killed'));
  await expect(store.acknowledge(SCOPE, command(), YES)).rejects.toThrow('killed');
  // The copy that is left already carries the confirmation, so it must have been written before
  // the first removal; otherwise the command would look as if it still waited.
  expect(await store.load(SCOPE)).toEqual(command({ confirmation: YES }));
});
