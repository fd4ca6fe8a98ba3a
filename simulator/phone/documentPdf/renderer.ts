/*
 * Runs a child process for one PDF and turns its messages into promises.
 */
import { fork } from 'node:child_process';
import { join } from 'node:path';
import { createChain } from '@/utils/async';

export type Renderer = ReturnType<typeof startRenderer>;

/** For one PDF; to be ended by whoever started it. */
export function startRenderer() {
  // Advanced serialization carries a Uint8Array as bytes, which JSON would not.
  const child = fork(join(__dirname, 'renderProcess.mjs'), { execArgv: [], serialization: 'advanced' });
  const ended = new Promise<never>((_, fail) => {
    child.once('exit', () => fail(new Error('The PDF is closed'))).on('error', fail);
  });
  // A child may end while nobody asks; without this handler that would be an unhandled rejection.
  ended.catch(() => undefined);
  const inTurn = createChain();
  const ask = <Answer>(request: object) =>
    inTurn(() => {
      // Answers carry no request number: the next message counts as this one's, so requests must
      // not overlap.
      const answered = new Promise<Answer>((done, fail) => {
        child.once('message', ({ value, error }: { value: Answer; error?: string }) =>
          error ? fail(new Error(error)) : done(value),
        );
      });
      child.send(request);
      return Promise.race([answered, ended]);
    });
  return {
    open: (bytes: Uint8Array) => ask<{ pageCount: number }>({ bytes }),
    render: (index: number, width: number) => ask<{ width: number; height: number; png: Uint8Array }>({ index, width }),
    end: () => void child.kill(),
  };
}
