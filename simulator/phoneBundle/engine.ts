import { createRequire } from 'node:module';
import { join, resolve } from 'node:path';
import { compileFunction, createContext, runInContext } from 'node:vm';
import { WebSocket } from 'ws';
import { bundled } from '../bundling';
import type { Application, install } from './native';
import type { Outside } from './native/parts';

const ROOT = resolve(__dirname, '../..');
/** As the phone's stacks name the file. */
export const BUNDLE_FILE = 'index.android.bundle';
/** What Node's engine has and the phone's has not. */
const UNKNOWN_TO_PHONE = `Atomics FinalizationRegistry Float16Array Iterator SharedArrayBuffer WebAssembly
  Array.fromAsync Array.prototype.toSorted ArrayBuffer.prototype.resize ArrayBuffer.prototype.transfer Map.groupBy
  Math.f16round Object.groupBy Promise.try Promise.withResolvers RegExp.escape Symbol.dispose Uint8Array.fromBase64
  Int8Array.prototype.__proto__.toSorted Int8Array.prototype.__proto__.toReversed Int8Array.prototype.__proto__.with
  Intl.DisplayNames Intl.DurationFormat Intl.ListFormat Intl.Locale Intl.PluralRules Intl.RelativeTimeFormat
  Intl.Segmenter`.split(/\s+/);

const programs = new Map<string, Promise<string>>();

/** One of our own modules, with all that it imports, as text. */
function programOf(source: string): Promise<string> {
  const found =
    programs.get(source) ??
    bundled({
      entryPoints: [join(ROOT, source)],
      platform: 'node',
      target: 'node20',
      format: 'cjs',
      external: ['ws'],
    }).then(([program]) => program!.text);
  programs.set(source, found);
  return found;
}

/** An engine for one process of the application: bare, as the phone's is, with the native half of an Android phone. */
export async function startEngine(outside: Outside) {
  const context = createContext({});
  const evaluate = (code: string) => runInContext(code, context, { filename: BUNDLE_FILE });
  for (const path of UNKNOWN_TO_PHONE) {
    const [, owner = 'globalThis', name] = /^(?:(.*)\.)?(\w+)$/.exec(path)!;
    evaluate(`delete ${owner}.${name}`);
  }
  evaluate('Error.stackTraceLimit = 50');

  const timers = {
    setTimeout: (run: () => void, delayMs: number) =>
      setTimeout(() => outside.ending.aborted || run(), delayMs).unref(),
    clearTimeout,
  };
  // The application sees none of this: only what the native half gives it.
  const computer = {
    ...timers,
    globalThis: timers,
    Date: evaluate('Date'),
    Promise: evaluate('Promise'),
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
  };
  /**
   * Runs one of our own modules in the phone's engine, with this computer's clocks and connections. So its promises,
   * errors and bytes are the application's own.
   */
  const load = async <Exports>(source: string, more: object = {}): Promise<Exports> => {
    const module = { exports: {} };
    const given = { ...computer, ...more, module };
    const run = compileFunction(await programOf(source), Object.keys(given), { parsingContext: context });
    run(...Object.values(given));
    return module.exports as Exports;
  };
  const native = await load<{ install: typeof install }>('simulator/phoneBundle/native/index.ts');
  const application: Application = await native.install(evaluate('globalThis'), outside);
  return { ...application, evaluate, load };
}

export type Engine = Awaited<ReturnType<typeof startEngine>>;
