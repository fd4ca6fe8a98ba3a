import { isRecord, type PlainRecord } from '@/utils/plainData';
import type { Columns } from '../../sql';
import { isOneOf } from '../typeLists';
import type { MobileAgentScope, MobileAgentWorker } from '../types';

export function workerColumns({ companyId, workerId }: MobileAgentWorker) {
  return { company_id: companyId, worker_id: workerId };
}

/** Whose an outbox row is. The generation is no part of it, so that unsent work outlives a sign-in. */
export function ownerColumns(scope: MobileAgentScope) {
  return { ...workerColumns(scope), device_id: scope.deviceId };
}

export function scopeColumns(scope: MobileAgentScope) {
  return { ...ownerColumns(scope), session_generation: scope.sessionGeneration };
}

export function parseJsonObject(text: unknown): PlainRecord {
  try {
    const value: unknown = JSON.parse(String(text));
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}

const JSON_SUFFIX = '_json';
const fieldNames = new Map<string, string>();

function fieldNameOf(column: string): string {
  let name = fieldNames.get(column);
  if (name === undefined) {
    name = column.replace(JSON_SUFFIX, '').replace(/_(.)/g, (_, letter: string) => letter.toUpperCase());
    fieldNames.set(column, name);
  }
  return name;
}

/** A record has its row's columns: `created_at` is `createdAt`, and `payload_json` is the object `payload`. */
export function toRecord<Item>(row: Columns): Item {
  const record: PlainRecord = {};
  for (const [column, value] of Object.entries(row)) {
    record[fieldNameOf(column)] = column.endsWith(JSON_SUFFIX) ? parseJsonObject(value) : value;
  }
  return record as Item;
}

export function knownOrNull<const Member>(known: readonly Member[], value: unknown): Member | null {
  return isOneOf(known, value) ? value : null;
}
