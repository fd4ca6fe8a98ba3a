/*
 * Collects what happens while the application starts, as a list of stages and errors. The two
 * record functions build an entry, with secrets redacted from its details and error texts, and
 * pass it through one place that stores it, prints it and hands it to a keeper if there is one.
 * The list lives on the global object until it is consumed, which also ends the handing on.
 */
import { redactSecretsDeep, redactSecretsInString } from '@/config/redaction';

export interface BootstrapTraceEntry {
  /** A snake_case name. */
  stage: string;
  level: 'info' | 'error';
  ts: number;
  details?: Record<string, unknown>;
  errorName?: string;
  errorMessage?: string;
  errorStackTop?: string;
}

const TRACE_KEY = '__kestraneBootstrapTraceEntriesV1';
const STACK_LINES = 8;

/**
 * Held by the module and not on the global object: a second evaluation starts without a keeper,
 * although the entries go on.
 */
let keepEntry: ((entry: BootstrapTraceEntry) => void) | null = null;

/** On the global object, so that a second evaluation of this module goes on with the same entries. */
function entries(): BootstrapTraceEntry[] {
  const holder = globalThis as { [TRACE_KEY]?: unknown };
  if (!Array.isArray(holder[TRACE_KEY])) holder[TRACE_KEY] = [];
  return holder[TRACE_KEY] as BootstrapTraceEntry[];
}

/**
 * Always gives a string. Undefined becomes "null"; a function, for which JSON.stringify gives
 * undefined, goes through String; a value that cannot be serialised, such as a cyclic one, ends as
 * "Unknown error".
 */
function textOf(thrown: unknown): string {
  if (typeof thrown === 'string') return thrown;
  try {
    return JSON.stringify(thrown ?? null) ?? String(thrown);
  } catch {
    return 'Unknown error';
  }
}

export function asCompactError(
  error: unknown,
): Pick<BootstrapTraceEntry, 'errorName' | 'errorMessage' | 'errorStackTop'> {
  if (!(error instanceof Error)) return { errorName: 'NonError', errorMessage: redactSecretsInString(textOf(error)) };
  const compact = {
    errorName: error.name || 'Error',
    errorMessage: redactSecretsInString(error.message) || 'Unknown error',
  };
  if (typeof error.stack !== 'string') return compact;
  const errorStackTop = redactSecretsInString(error.stack.split('\n').slice(0, STACK_LINES).join('\n'));
  return { ...compact, errorStackTop };
}

/** Stamped by the engine's own clock: it tells of what went wrong before any port could be asked. */
function record(entry: BootstrapTraceEntry): void {
  entries().push(entry);
  // Missing fields become null because JSON.stringify would drop undefined ones; so each printed
  // line has the same keys.
  const { ts, details = null, errorName = null, errorMessage = null, errorStackTop = null } = entry;
  const text = JSON.stringify({ ts, details, errorName, errorMessage, errorStackTop });
  if (entry.level === 'error') console.error('[BootstrapTrace][ERR]', entry.stage, text);
  else console.log('[BootstrapTrace]', entry.stage, text);
  // Last, so that an entry is already stored and printed if the keeper throws.
  keepEntry?.(entry);
}

function withDetails(details: Record<string, unknown> | undefined): Pick<BootstrapTraceEntry, 'details'> {
  return details ? { details: redactSecretsDeep(details) } : {};
}

export function recordBootstrapStage(stage: string, details?: Record<string, unknown>): void {
  record({ stage, level: 'info', ts: Date.now(), ...withDetails(details) });
}

export function recordBootstrapError(stage: string, error: unknown, details?: Record<string, unknown>): void {
  record({ stage, level: 'error', ts: Date.now(), ...withDetails(details), ...asCompactError(error) });
}

/** Hands every new entry on, until the trace is consumed. */
export function keepBootstrapTrace(keep: (entry: BootstrapTraceEntry) => void): void {
  keepEntry = keep;
}

export function getBootstrapTraceSnapshot(): BootstrapTraceEntry[] {
  // A new array, so a caller's changes to the list do not reach the trace; the entries themselves
  // are shared.
  return [...entries()];
}

export function consumeBootstrapTrace(): BootstrapTraceEntry[] {
  keepEntry = null;
  const consumed = getBootstrapTraceSnapshot();
  // A fresh array takes the old one's place after the copy is made. Later entries start from an
  // empty list and go to no keeper until a new one is set.
  (globalThis as { [TRACE_KEY]?: unknown })[TRACE_KEY] = [];
  return consumed;
}
