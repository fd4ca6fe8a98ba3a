/*
 * Pins the exact text for values that plain JSON would drop, blur or reject, such as `undefined`,
 * NaN, a bigint or a cycle.
 */
import { buildStableSnapshotSignature } from './stableSnapshotSignature';

/**
 * `loop` and `ring` contain themselves and need a marker. `shared` merely appears twice side by
 * side, so it must be written out in full both times.
 */
const loop: Record<string, unknown> = {};
loop.self = loop;
const ring: unknown[] = [];
ring.push({ ring });
const shared = { a: 1 };

test.each<[unknown, string]>([
  [{ b: 1, a: [2, null] }, '{"a":[2,null],"b":1}'],
  [{ Z: 1, a: 1, É: 1 }, '{"Z":1,"a":1,"É":1}'],
  [{ a: Number.NaN }, '{"a":{"__type":"nonfinite_number","value":"NaN"}}'],
  [{ a: null }, '{"a":null}'],
  [{ a: undefined }, '{"a":{"__type":"undefined"}}'],
  [{}, '{}'],
  [undefined, '{"__type":"undefined"}'],
  [[], '[]'],
  [-0, '0'],
  [-12n, '{"__type":"bigint","value":"-12"}'],
  [new Date(Date.UTC(2025, 2, 1, 6, 30)), '{"__type":"date","value":"2025-03-01T06:30:00.000Z"}'],
  [new Date(Number.NaN), '{"__type":"date","value":null}'],
  [new Map([['a', 1]]), '{}'],
  [loop, '{"self":{"__type":"circular"}}'],
  [ring, '[{"ring":{"__type":"circular"}}]'],
  [{ x: shared, y: shared }, '{"x":{"a":1},"y":{"a":1}}'],
])('%p', (value, signature) => {
  expect(buildStableSnapshotSignature(value)).toBe(signature);
});
