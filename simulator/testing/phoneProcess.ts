import { fork } from 'node:child_process';
import { basename } from 'node:path';
import { fromPlainError, type PlainError } from '@/platform/simulated/protocol';
import { bundleForNode } from '../headless/bundle';
import { JAVASCRIPT_ENDED } from './scenario';

const MOST_LIVES = 30;

/**
 * Runs a part of the application in a process of its own, on a phone's storage folder, and kills it
 * at any point, as Android does. The next process finds what the killed one left on the disk.
 *
 * The scenario is a module of its own beside the test (`sale.scenario.ts`), whose functions are asynchronous:
 *
 *     export async function writeTwice(text: string) {
 *       await keyValue.setItem('a', text);
 *       await mark('half');                     // from simulator/testing/scenario
 *       await keyValue.setItem('b', text);
 *     }
 *     export const read = () => keyValue.getItem('b');
 *
 * The test:
 *
 *     const scenario = phoneProcesses<typeof import('./sale.scenario')>(require.resolve('./sale.scenario'));
 *     const folder = newTemporaryPhoneFolder();       // from src/platform/node/phoneFolder
 *     await scenario.killAt('half', folder, 'writeTwice', 'x');
 *     expect(await scenario.run(folder, 'read')).toBeNull();
 *
 * `start` gives the running process itself, to kill it at a random moment. Processes on different
 * folders run side by side. The phone around the application (`simulator/testing/phone`) can be set up
 * inside the scenario; a storage fault with the effect "die" kills the process at the n-th write.
 */
export function phoneProcesses<Scenario extends object>(modulePath: string) {
  type Name = Extract<keyof Scenario, string>;
  type Args<N extends Name> = Scenario[N] extends (...args: infer A) => unknown ? A : never;
  type Answer<N extends Name> = Scenario[N] extends (...args: never[]) => infer R ? Awaited<R> : never;

  const source = `
    import * as scenario from ${JSON.stringify(modulePath)};
    import { playScenario } from './simulator/testing/scenario';
    playScenario(scenario);
    export * from ${JSON.stringify(modulePath)};
  `;

  const start = async <N extends Name>(folder: string, operation: N, args: Args<N>, stopAt: string | null = null) =>
    new PhoneProcess<Answer<N>>(await bundleForNode(basename(modulePath), source), folder, {
      operation,
      args,
      stopAt,
    });

  return {
    start,
    /** Runs one function to its end. */
    async run<N extends Name>(folder: string, operation: N, ...args: Args<N>): Promise<Answer<N>> {
      const running = await start(folder, operation, args);
      try {
        return await running.answer;
      } finally {
        await running.kill();
      }
    },
    /** Runs one function to its end, in as many lives as it takes: whenever the phone ends one, the next goes on. */
    async live<N extends Name>(folder: string, operation: N, ...args: Args<N>): Promise<Answer<N>> {
      // Those without JavaScript end with the one that Android sees as the same process.
      let sameProcess: PhoneProcess<Answer<N>>[] = [];
      const killAll = async () => {
        await Promise.all(sameProcess.map((one) => one.kill()));
        sameProcess = [];
      };
      try {
        for (let lives = 1; lives <= MOST_LIVES; lives += 1) {
          const running = await start(folder, operation, args);
          sameProcess.push(running);
          try {
            await running.reached(JAVASCRIPT_ENDED);
          } catch (error) {
            if (!String(error).includes('process ended: SIGKILL')) return await running.answer;
            await killAll();
          }
        }
        throw new Error(`The phone never comes to the end of "${operation}"`);
      } finally {
        await killAll();
      }
    },
    /** Kills the process when it has come to the mark, and before it does anything more. */
    async killAt<N extends Name>(stopAt: string, folder: string, operation: N, ...args: Args<N>): Promise<void> {
      const running = await start(folder, operation, args, stopAt);
      try {
        await running.reached(stopAt);
      } finally {
        await running.kill();
      }
    },
  };
}

type Message = { mark: string; data?: unknown } | { answer: unknown } | { error: PlainError };

export class PhoneProcess<Answer> {
  /** What the function answered; fails with it, or when the process ends before. */
  readonly answer: Promise<Answer>;
  /** How the process ended, e.g. "SIGKILL". */
  readonly ended: Promise<string>;
  private readonly process: ReturnType<typeof fork>;
  private readonly marks = new Map<string, unknown>();
  private readonly waiting = new Set<() => void>();

  constructor(program: string, folder: string, order: { operation: string; args: unknown[]; stopAt: string | null }) {
    this.process = fork(program, {
      env: { ...process.env, ORVANTA_PHONE_DIR: folder, ORVANTA_PHONE_URL: '' },
      serialization: 'advanced',
      stdio: ['ignore', 'inherit', 'pipe', 'ipc'],
    });
    let complaints = '';
    this.process.stderr?.on('data', (text: Buffer) => {
      complaints += text;
    });
    this.ended = new Promise((ended) => {
      this.process.once('close', (code, signal) => ended(signal ?? `exit code ${code}`));
    });
    this.answer = new Promise((done, fail) => {
      this.process.on('message', (message: Message) => {
        if ('mark' in message) {
          this.marks.set(message.mark, message.data);
          for (const look of this.waiting) look();
        } else if ('error' in message) {
          fail(fromPlainError(message.error));
        } else {
          done(message.answer as Answer);
        }
      });
      void this.ended.then((how) => fail(new Error(`The phone's process ended: ${how}\n${complaints}`)));
    });
    this.answer.catch(() => undefined);
    this.process.send(order);
  }

  /** What the scenario told at its mark. Fails when the process ends, or the function, without coming there. */
  reached(name: string): Promise<unknown> {
    return new Promise((found, fail) => {
      const look = () => {
        if (!this.marks.has(name)) return;
        this.waiting.delete(look);
        found(this.marks.get(name));
      };
      this.waiting.add(look);
      look();
      this.answer.then(() => fail(new Error(`The scenario ended without the mark "${name}"`)), fail);
    });
  }

  async kill(): Promise<void> {
    this.process.kill('SIGKILL');
    await this.ended;
  }
}
