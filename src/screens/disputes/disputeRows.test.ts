/*
 * Checks the description of a dispute for an empty row, a full one, and one with an unreadable
 * date and no answer date.
 */
import { type DisputeRow, describeDisputeRow } from './disputeRows';

/**
 * Five past six UTC in June is 09:05 in Romania, the time expected below.
 */
const MORNING = Date.parse('2026-06-15T06:05:00Z');
const row = (fields: Partial<DisputeRow>): DisputeRow => ({ _id: 'd', ...fields });

test.each([
  [row({}), 'Contestație', 'Trimisă', null],
  [
    row({ type: 'missing_hours', date: MORNING, createdAt: MORNING, resolvedAt: MORNING }),
    'Ore lipsă · 15 iun. 2026',
    'Trimisă pe 15 iun. 2026, 09:05',
    'Răspuns de echipa ta · 15 iun. 2026',
  ],
  [row({ date: Number.NaN, resolvedByName: 'Ana' }), 'Contestație', 'Trimisă', 'Răspuns de Ana'],
])('a dispute is described by its type, when it was sent and who has answered: %#', (dispute, title, sent, answer) => {
  expect(describeDisputeRow(dispute)).toEqual({ title, sent, answer });
});
