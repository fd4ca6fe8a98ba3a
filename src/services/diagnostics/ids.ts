import { clock } from '#platform/clock';
import { crypto } from '#platform/crypto';

/** Ordered by time, as far as the kind is the same. */
export function timedId(kind: string, now = clock.now()): string {
  return `${kind}_${now}_${crypto.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
}
