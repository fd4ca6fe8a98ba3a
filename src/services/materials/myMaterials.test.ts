/*
 * Checks the Romanian sentences that tell a worker where a request or a declaration stands, and
 * the title made from a request's lines. The current time is passed in, so the words for days do
 * not depend on when the tests run.
 */
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import {
  declarationWords,
  type MyDeclarationRow,
  type MyRequestRow,
  requestTitle,
  requestWhereWords,
} from './myMaterials';

/**
 * A Wednesday at 10:00 in Romania, so five days later is Monday, "luni".
 */
const NOW = romaniaWallTimeToInstant('2026-06-17', 10);
const HOUR = 3_600_000;
const DAY = 24 * HOUR;

/**
 * An approved request with no lines and no orders; each case states just what differs.
 */
const request = (changes: Partial<MyRequestRow>): MyRequestRow => ({
  ...{ requestId: 'r', requestNumber: 'CM-1', updatedAt: 1, status: 'approved', urgency: 'normal' },
  ...{ lines: [], taskId: null, canCancel: false },
  ...changes,
});
const ordered = (expectedAt?: number) => ({ ordered: [{ supplier: 'Nord', expectedAt }] });
/**
 * Also carries an order expected today, which shows that being on the way takes precedence over
 * being ordered.
 */
const onTheWay = (since: number, fromName?: string) => ({ ...ordered(NOW), onTheWay: { since, fromName } });

// The "ready" row has a departure as well, yet its status decides. An unknown status reads like an
// approved request.
test.each<[Partial<MyRequestRow>, string, string]>([
  [{ status: 'pending' }, 'Trimisă, așteaptă aprobarea', 'wait'],
  [{ status: 'rejected', rejectionReason: 'Avem' }, 'Respinsă: Avem', 'refused'],
  [{ status: 'cancelled' }, 'Retrasă', 'calm'],
  [{ status: 'completed' }, 'Primită', 'ok'],
  [{ status: 'ready', ...onTheWay(NOW) }, 'Gata de plecare', 'calm'],
  [{ status: 'a newer one' }, 'Aprobată, se pregătește', 'calm'],
  [onTheWay(NOW - HOUR, 'Chitila'), 'Pe drum din 09:00, de la Chitila', 'calm'],
  [onTheWay(NOW - DAY), 'Pe drum din ieri, 10:00', 'calm'],
  [onTheWay(NOW - 2 * DAY), 'Pe drum din 15 iun.', 'calm'],
  [ordered(), 'Comandat la Nord', 'calm'],
  [ordered(NOW + HOUR), 'Comandat la Nord, azi', 'calm'],
  [ordered(NOW + DAY), 'Comandat la Nord, mâine', 'calm'],
  [ordered(NOW + 5 * DAY), 'Comandat la Nord, luni', 'calm'],
])('the request %j: "%s"', (changes, text, tone) => {
  expect(requestWhereWords(request(changes), NOW)).toEqual({ text, tone });
});

test.each<[Partial<MyDeclarationRow>, string]>([
  [{ state: 'applied' }, 'Scăzut din stoc'],
  [{ state: 'pending_reconciliation', shortfallMilli: 2500 }, 'Așteaptă stoc: lipsesc 2,5 saci'],
  [{ state: 'pending_reconciliation', shortfallMilli: 0 }, 'Așteaptă stoc'],
  [{ state: 'set_aside', resolutionReason: 'Dublă' }, 'Pus deoparte: Dublă'],
])('the declaration %j: "%s"', (changes, text) => {
  expect(declarationWords({ unit: 'sac', ...changes } as MyDeclarationRow).text).toBe(text);
});

test('a request is called by the first words of what was asked for, each once', () => {
  const lines = ['Ciment 42,5', 'Ciment alb', 'ciment', 'Var', 'Cuie'].map((materialName) => ({
    ...{ itemId: materialName, materialName, quantity: 1, unit: 'sac' },
  }));
  // The second "Ciment" is merged, "ciment" stays because case counts, and "Cuie" falls away as
  // the fourth word.
  expect(requestTitle(request({ lines }))).toBe('Ciment, ciment, Var');
  // Without lines there are no words to use, so the number takes their place.
  expect(requestTitle(request({}))).toBe('CM-1');
});
