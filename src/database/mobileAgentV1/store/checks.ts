import { isFilled } from '@/utils/plainData';
import type { MobileAgentScope } from '../types';

export function assertThat(holds: unknown, message: string): asserts holds {
  if (!holds) throw new Error(message);
}

export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

export function isTimestamp(value: unknown): value is number {
  return Number.isFinite(value) && (value as number) > 0;
}

export function isHex(value: unknown, digits: number): value is string {
  return typeof value === 'string' && value.length === digits && /^[0-9a-f]+$/i.test(value);
}

export function assertNonEmpty(value: unknown, label: string): asserts value is string {
  assertThat(isFilled(value), `${label} is required`);
}

export function assertScope(scope: MobileAgentScope): void {
  assertNonEmpty(scope.companyId, 'companyId');
  assertNonEmpty(scope.workerId, 'workerId');
  assertNonEmpty(scope.deviceId, 'deviceId');
  assertThat(isCount(scope.sessionGeneration), 'sessionGeneration must be a non-negative integer');
}

/** A whole number from 1 to `most`. */
export function boundedCount(value: number, most: number): number {
  return Math.min(Math.max(Math.trunc(value) || 1, 1), most);
}

export function serializeBoundedObject(value: unknown, label: string, limit: number): string {
  const text = toJson(value);
  assertThat(text !== undefined, `${label} is not serializable`);
  assertThat(text.length <= limit, `${label} exceeds the safety limit`);
  return text;
}

function toJson(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}
