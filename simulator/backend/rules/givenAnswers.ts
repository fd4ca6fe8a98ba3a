import type { Writer } from '../store';

/** Runs once for a worker's key; a repeat gets the first answer. A refusal does not use up the key. */
export function answerOnce(
  db: Writer,
  call: { functionName: string; key: string; workerId: string },
  run: () => unknown,
) {
  const given = db.first(
    'givenAnswers',
    (one) => one.functionName === call.functionName && one.key === call.key && one.workerId === call.workerId,
  );
  return (given ?? db.insert('givenAnswers', { ...call, value: run() })).value;
}
