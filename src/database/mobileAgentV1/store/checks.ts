/*
 * Checks values before they are stored. The `is` functions answer with a boolean and narrow the
 * type; the others hand their condition to `demand` with a message naming the field.
 */
import { demand } from '@/utils/importValues';
import { isFilled } from '@/utils/plainData';
import type { MobileAgentScope } from '../types';

export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

/**
 * Fractions pass, zero does not, and a numeric string is refused because Number.isFinite converts
 * nothing.
 */
export function isTimestamp(value: unknown): value is number {
  return Number.isFinite(value) && (value as number) > 0;
}

export function isHex(value: unknown, digits: number): value is string {
  return typeof value === 'string' && value.length === digits && /^[0-9a-f]+$/i.test(value);
}

export function assertNonEmpty(value: unknown, label: string): asserts value is string {
  demand(isFilled(value), `${label} is required`);
}

export function assertScope(scope: MobileAgentScope): void {
  assertNonEmpty(scope.companyId, 'companyId');
  assertNonEmpty(scope.workerId, 'workerId');
  assertNonEmpty(scope.deviceId, 'deviceId');
  demand(isCount(scope.sessionGeneration), 'sessionGeneration must be a non-negative integer');
}

/** A whole number from 1 to `most`. */
export function boundedCount(value: number, most: number): number {
  // NaN and 0 become 1 through `||`, -3 is raised to 1, and 2.9 is cut to 2.
  return Math.min(Math.max(Math.trunc(value) || 1, 1), most);
}

/**
 * The limit counts UTF-16 units of the JSON text, not bytes.
 */
export function serializeBoundedObject(value: unknown, label: string, limit: number): string {
  const text = toJson(value);
  demand(text !== undefined, `${label} is not serializable`);
  demand(text.length <= limit, `${label} exceeds the safety limit`);
  return text;
}

/**
 * JSON.stringify throws on cycles and BigInt but returns undefined for a function; both end as
 * undefined here.
 */
function toJson(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}
