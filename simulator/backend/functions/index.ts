import type { BackendFunction } from '../define';
import * as namespaces from './namespaces';

/** By the names that the client calls: "timeEntries:checkIn". */
export const functions: Readonly<Record<string, BackendFunction>> = Object.fromEntries(
  Object.entries<Record<string, BackendFunction>>(namespaces).flatMap(([namespace, members]) =>
    Object.entries(members).map(([name, member]) => [`${namespace}:${name}`, member]),
  ),
);
