import { crypto } from '#platform/crypto';
import { phoneTime } from '@/utils/time';

/** Ordered by time, as far as the kind is the same. */
export function timedId(kind: string, now = phoneTime.now()): string {
  return `${kind}_${now}_${crypto.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
}
