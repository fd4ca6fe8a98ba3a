/*
 * Checks two rules of the doors as tables: which doors a machine's state offers, and which typed
 * amounts become a payload. Each row changes only what it names.
 */
import type { SiteMachine } from '@/services/fieldWork/machines/siteMachines';
import { officeTime } from '@/utils/time';
import { EMPTY_FORM, offeredDoors, payloadOf } from './doors';

const ION = { workerId: 'ion', name: 'Ion' };
const MACHINE = {
  custody: { state: 'held', holderWorkerId: 'ion', revision: 1 },
  defect: { state: 'resolved', revision: 2 },
  siteWorkers: [ION, { workerId: 'mihai', name: 'Mihai' }],
} as SiteMachine;

// The spread is shallow, so a row replaces custody or defect whole. With Ion, the holder, alone on
// site, handover drops out.
test.each([
  [{}, 'hours', 'inspect defect handover release'],
  [{ siteWorkers: [ION], defect: { state: 'repairing' } }, 'hours', 'inspect release'],
  [{ custody: { state: 'lost' } }, 'found', 'inspect defect'],
  [{ pendingHandover: {} }, null, 'hours inspect defect'],
  [{ custody: { state: 'unassigned' }, returnRequest: {} }, 'hours', 'inspect defect keep'],
])('the doors of a machine with %j', (changes, main, further) => {
  expect(offeredDoors({ ...MACHINE, ...changes } as SiteMachine)).toEqual({ main, further: further.split(' ') });
});

// toStrictEqual also fails on keys that are present but undefined. A typed 0 spoils the form even
// beside 30 litres.
test.each([
  ['1,5', '', { occurredAt: 9, hoursUsed: 1.5 }],
  [' ', '30', { occurredAt: 9, fuelUsed: 30 }],
  ['', '', null],
  ['0', '30', null],
  ['24,5', '', null],
  ['8', '10001', null],
])('hours "%s" and litres "%s"', (hours, litres, payload) => {
  expect(payloadOf('hours', { ...EMPTY_FORM, hours, litres }, MACHINE, officeTime.told(9))).toStrictEqual(payload);
});
