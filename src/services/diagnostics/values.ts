import { clock } from '#platform/clock';
import { crypto } from '#platform/crypto';
import { trimmedOrNull } from '@/utils/plainData';

export const sanitizeDiagnosticsToken = trimmedOrNull;

/** The number that a loosely typed value stands for; 0 for what is none. */
export function toDiagnosticsNumber(value: unknown): number {
  const isText = typeof value === 'string' || typeof value === 'boolean' || typeof value === 'number';
  const number = isText ? Number(value) : 0;
  return Number.isFinite(number) ? number : 0;
}

export function toDiagnosticsBoolean(value: unknown): boolean | null {
  return typeof value === 'boolean' ? value : null;
}

/** Ordered by time, as far as the kind is the same. */
export function timedId(kind: string, now = clock.now()): string {
  return `${kind}_${now}_${crypto.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
}
