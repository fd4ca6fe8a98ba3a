/*
 * Checks which label, caption and step follow from a request's status, one case to a table row.
 */
import { captionFor, type MaterialRequestStatus, requestStatusLook } from './requestRecord';

/**
 * Noon in UTC falls on the same calendar day in nearly every time zone, which keeps the expected
 * dates steady.
 */
const createdAt = Date.UTC(2025, 2, 3, 12);
const deliveredAt = Date.UTC(2025, 2, 9, 12);

test.each<[string, object, string, string, number | undefined]>([
  ['delivered', { deliveredAt }, 'Livrată', 'Livrată pe 9 mar. 2025', 5],
  ['delivered', {}, 'Livrată', 'Livrată', 5],
  ['completed', { deliveredAt }, 'Primită', 'Ai confirmat primirea', 5],
  ['rejected', {}, 'Respinsă', 'Respinsă de responsabil', undefined],
  ['newer than this version', {}, 'În procesare', 'Trimisă pe 3 mar. 2025', undefined],
])('a request that is %s, with %j, reads "%s" and "%s"', (status, fields, label, caption, step) => {
  // The cast lets the last row pass a status outside the union.
  const request = { status: status as MaterialRequestStatus, createdAt, ...fields };
  expect(captionFor(request, 'ro-RO')).toBe(caption);
  const look = requestStatusLook(status);
  expect([look.label, look.step]).toEqual([label, step]);
});
