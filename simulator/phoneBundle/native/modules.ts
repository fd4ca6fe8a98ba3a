import type { Members, Modules, Process } from './parts';

/** What JavaScript itself asks of every object. */
const ASKED_OF_ALL = new Set(['then', 'toJSON', '$$typeof', 'prototype', 'constructor']);

/** An absent member, like an absent module, is a fault: a phone has both. */
function strict(name: string, members: Members, missing: Process['outside']['missing']): Members {
  return new Proxy(members, {
    get(known, member) {
      if (typeof member === 'string' && !(member in known) && !ASKED_OF_ALL.has(member)) missing(`${name}.${member}`);
      return Reflect.get(known, member);
    },
  });
}

/** Counts every call of these members, and where one is a class, every call of its objects. */
export function countCalls(members: object, outside: Process['outside']): void {
  const count =
    <Call extends unknown[], Answer>(go: (...call: Call) => Answer) =>
    (...call: Call) => {
      outside.count('nativeCalls');
      return go(...call);
    };
  for (const [name, member] of Object.entries(Object.getOwnPropertyDescriptors(members))) {
    const { value } = member;
    if (typeof value !== 'function' || name === 'constructor') continue;
    if (value.prototype) countCalls(value.prototype, outside);
    const counted = new Proxy(value, { apply: count(Reflect.apply), construct: count(Reflect.construct) });
    Object.defineProperty(members, name, { ...member, value: counted });
  }
}

/** Modules by their names. Of those in `absent` a release has none either. */
export function registryOf(
  modules: Modules,
  absent: readonly string[],
  outside: Process['outside'],
  prepare: (members: Members, name: string) => Members,
) {
  const given = new Map<string, Members>();
  return (name: string): Members | undefined => {
    const members = modules[name];
    if (!members) {
      if (!absent.includes(name)) outside.missing(name);
      return undefined;
    }
    const known = given.get(name);
    if (known) return known;
    const prepared = prepare(members, name);
    countCalls(prepared, outside);
    const found = strict(name, prepared, outside.missing);
    given.set(name, found);
    return found;
  };
}
