import { createRequire } from 'node:module';
import { join, resolve } from 'node:path';
import { compileFunction, createContext, runInContext } from 'node:vm';
import { WebSocket } from 'ws';
import { bundled } from '../bundling';
import type { Application, install } from './native';
import type { Outside } from './native/parts';

const ROOT = resolve(__dirname, '../..');
/** As the phone's stacks name the file. */
const FILE = 'index.android.bundle';
/** What Node's engine has and the phone's has not. */
const UNKNOWN_TO_PHONE = `Atomics FinalizationRegistry Float16Array Iterator SharedArrayBuffer WebAssembly
  Array.fromAsync Array.prototype.toSorted ArrayBuffer.prototype.resize ArrayBuffer.prototype.transfer Map.groupBy
  Math.f16round Object.groupBy Promise.try Promise.withResolvers RegExp.escape Symbol.dispose Uint8Array.fromBase64
  Int8Array.prototype.__proto__.toSorted Int8Array.prototype.__proto__.toReversed Int8Array.prototype.__proto__.with
  Intl.DisplayNames Intl.DurationFormat Intl.ListFormat Intl.Locale Intl.PluralRules Intl.RelativeTimeFormat
  Intl.Segmenter`.split(/\s+/);

let nativeHalf: Promise<string> | null = null;

async function bundleNativeHalf(): Promise<string> {
  const [program] = await bundled({
    entryPoints: [join(ROOT, 'simulator/phoneBundle/native/index.ts')],
    platform: 'node',
    target: 'node20',
    format: 'cjs',
  });
  return program!.text;
}

/** An engine for one process of the application: bare, as the phone's is, with the native half of an Android phone. */
export async function startEngine(outside: Outside) {
  nativeHalf ??= bundleNativeHalf();
  const program = await nativeHalf;
  const context = createContext({});
  const evaluate = (code: string) => runInContext(code, context, { filename: FILE });
  for (const path of UNKNOWN_TO_PHONE) {
    const [, owner = 'globalThis', name] = /^(?:(.*)\.)?(\w+)$/.exec(path)!;
    evaluate(`delete ${owner}.${name}`);
  }
  evaluate('Error.stackTraceLimit = 50');

  const timers = {
    setTimeout: (run: () => void, delayMs: number) => setTimeout(() => outside.ending.aborted || run(), delayMs),
    clearTimeout,
  };
  // The native half has this computer's clocks and connections. The application sees only what that half gives it.
  const surroundings = {
    ...timers,
    globalThis: timers,
    Date: evaluate('Date'),
    performance,
    Buffer,
    process,
    URL,
    fetch,
    AbortController,
    WebSocket,
    atob,
    btoa,
    TextEncoder,
    queueMicrotask,
    require: createRequire(__filename),
    module: { exports: {} as { install: typeof install } },
  };
  const load = compileFunction(program, Object.keys(surroundings), { parsingContext: context });
  load(...Object.values(surroundings));
  const application: Application = await surroundings.module.exports.install(evaluate('globalThis'), outside);
  return { ...application, evaluate };
}

export type Engine = Awaited<ReturnType<typeof startEngine>>;
