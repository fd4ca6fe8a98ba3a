/*
 * Checks in which order outbox rows go out and for which reasons others are held back. Each case
 * names its rows by short ids with optional changes, then the ids expected to go out, then the
 * held ones with their reasons. A row's place in the list becomes its time of creation, so the
 * list itself tells what was recorded first.
 */
import type { OutboxRowV2 } from '@/database/offlineV2';
import { type HeldRow, orderOfflineV2OutboxForReplay } from './replayOrder';

/**
 * A payload given as text is stored as it stands, which lets a case hold broken JSON; anything
 * else is turned into JSON first.
 */
type Changes = Partial<OutboxRowV2> & { payload?: unknown };

const EVENTS = { in: 'checkin_create', stop: 'session_interrupted', out: 'checkout_update' } as const;

/** "in:a" is the check-in of the visit a; the later it stands, the later it was recorded. */
function row(id: string, at: number, { payload = {}, ...changes }: Changes = {}): OutboxRowV2 {
  // The letter after the colon names both entry and session, so rows with the same letter belong
  // to one visit unless a case changes that.
  const [event, visit] = id.split(':') as [keyof typeof EVENTS, string];
  return {
    outboxId: id,
    operationId: `op ${id}`,
    idempotencyKey: `key ${id}`,
    companyId: 'company',
    workerId: 'worker',
    entryId: `entry ${visit}`,
    sessionId: `session ${visit}`,
    eventType: EVENTS[event],
    payloadJson: typeof payload === 'string' ? payload : JSON.stringify(payload),
    createdAt: at,
    ...changes,
  } as OutboxRowV2;
}

/**
 * Agrees with the row "stop:a" in all three identities that a link can carry.
 */
const stopA = { operationId: 'op stop:a', mobileSessionId: 'session a', mobileSegmentId: 'entry a' };

// In the last case "other" sorts before "worker", so each round begins with that owner: in:c and
// in:a go out in the first round, in:d and in:b in the second.
test.each<[string, [string, Changes?][], string[], string[]?]>([
  ['a visit goes out from its beginning to its end', [['out:a'], ['stop:a'], ['in:a']], ['in:a', 'stop:a', 'out:a']],
  [
    'visits go out in the order in which they were recorded',
    [['in:a'], ['out:a'], ['in:b']],
    ['in:a', 'out:a', 'in:b'],
  ],
  [
    'what continues an interruption comes after it',
    [['in:b', { payload: { dependsOnInterruption: stopA } }], ['stop:a']],
    ['stop:a', 'in:b'],
  ],
  [
    'an interruption that is not here keeps nobody waiting',
    [['in:b', { payload: { dependsOnInterruption: stopA } }]],
    ['in:b'],
  ],
  [
    'an interruption of another visit is not the one that is meant',
    [['out:b', { payload: { resolvesInterruptionOperationId: 'op stop:a' } }], ['stop:a']],
    ['stop:a'],
    ['out:b dependency_identity_conflict'],
  ],
  [
    'one operation id for two rows holds both, and what builds on them',
    [
      ['stop:a'],
      ['stop:b', { operationId: 'op stop:a', entryId: 'entry a', sessionId: 'session a' }],
      ['in:c', { payload: { dependsOnInterruption: stopA } }],
    ],
    [],
    [
      'stop:a dependency_operation_ambiguous',
      'stop:b dependency_operation_ambiguous',
      'in:c dependency_identity_conflict',
    ],
  ],
  [
    'what cannot be read is held, and so is the rest of its visit',
    [['in:a', { payload: [] }], ['out:a'], ['in:b', { payload: '{' }]],
    [],
    ['in:a dependency_payload_unreadable', 'out:a dependency_cycle_or_blocked', 'in:b dependency_payload_unreadable'],
  ],
  [
    'an interruption without a name is no name',
    [
      ['in:a', { payload: { dependsOnInterruption: { operationId: ' ' } } }],
      ['in:b', { payload: { dependsOnInterruption: 'x' } }],
    ],
    [],
    ['in:a dependency_identity_invalid', 'in:b dependency_identity_invalid'],
  ],
  [
    'owners take turns',
    [['in:a'], ['in:b'], ['in:c', { workerId: 'other' }], ['in:d', { workerId: 'other' }]],
    ['in:c', 'in:a', 'in:d', 'in:b'],
  ],
])('%s', (_, given, ordered, heldBack = []) => {
  // Filled by the call below, which adds to the list it is given; therefore the order is checked
  // before the held rows.
  const held: HeldRow[] = [];
  const rows = given.map(([id, changes], at) => row(id, at, changes));
  expect(orderOfflineV2OutboxForReplay(rows, held).map(({ outboxId }) => outboxId)).toEqual(ordered);
  expect(held.map(({ item, reason }) => `${item.outboxId} ${reason}`)).toEqual(heldBack);
});
