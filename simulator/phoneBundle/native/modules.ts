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

/** Modules by their names. Of those in `absent` a release has none either. */
export function registryOf(
  modules: Modules,
  absent: readonly string[],
  { missing }: Process['outside'],
  prepare: (members: Members, name: string) => Members,
) {
  const given = new Map<string, Members>();
  return (name: string): Members | undefined => {
    const members = modules[name];
    if (!members) {
      if (!absent.includes(name)) missing(name);
      return undefined;
    }
    const found = given.get(name) ?? strict(name, prepare(members, name), missing);
    given.set(name, found);
    return found;
  };
}
