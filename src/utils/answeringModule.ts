import { withTimeLimit } from './timeLimit';

const LIMIT_MS = 10_000;
const PATIENT_LIMIT_MS = 300_000;

type Member = (...args: unknown[]) => unknown;

/**
 * The native module, but for its silence: a question that it does not answer fails, and holds up nobody for ever. The
 * members that may take longer are named: they wait for the worker, or move much data.
 */
export function answeringModule<Module extends object>(module: Module, patient: readonly (keyof Module)[]): Module {
  const isPatient = new Set<PropertyKey>(patient);
  // The module itself may not be the proxy's target: what is read-only there could not be wrapped.
  return new Proxy({} as Module, {
    get(replaced, name) {
      if (Object.hasOwn(replaced, name)) return replaced[name as keyof Module];
      const member = module[name as keyof Module];
      if (typeof member !== 'function') return member;
      return (...args: unknown[]) => {
        const answer = (member as Member).apply(module, args);
        // What answers at once must go on doing so.
        if (typeof (answer as Promise<unknown> | undefined)?.then !== 'function') return answer;
        const limitMs = isPatient.has(name) ? PATIENT_LIMIT_MS : LIMIT_MS;
        return withTimeLimit(answer as Promise<unknown>, limitMs, `${String(name)}_timeout`);
      };
    },
  });
}
