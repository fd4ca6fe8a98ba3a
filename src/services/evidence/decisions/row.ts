import { canUploadRawEvidence } from '@/database/offlineV2/rawEvidenceRetention';
import { getAttendanceCaptureRangeEligibility } from '@/services/attendanceCore/sensingPrivacy';
import type { CompleteSession } from '@/store/signedIn';
import type { PlainRecord } from '@/utils/plainData';
import { asRecord, cleanText, finite } from '../values';

/** A row of the core's queue. Cores write its members in snake case or in camel case. */
export type NativeDecisionEvidenceRow = PlainRecord;

type Row = NativeDecisionEvidenceRow;

const camelCase = (name: string) => name.replace(/_(.)/g, (_, letter: string) => letter.toUpperCase());

/** The values of these members, each in snake case and then in camel case. */
export function membersOf(row: Row, ...names: string[]): unknown[] {
  return names.flatMap((name) => [row[name], row[camelCase(name)]]);
}

/** The first of these members that is set. */
export function memberOf(row: Row, ...names: string[]): unknown {
  return membersOf(row, ...names).find((value) => value !== undefined && value !== null);
}

export function firstOf<T>(values: readonly unknown[], read: (value: unknown) => T | undefined): T | undefined {
  return values.map(read).find((value) => value !== undefined);
}

export const textOf = (row: Row, ...names: string[]) => cleanText(memberOf(row, ...names));

export const geometryOf = (row: Row): PlainRecord => asRecord(memberOf(row, 'geometry_result')) ?? {};

export const isMocked = (row: Row) => membersOf(row, 'is_mocked').includes(true);

export function fallbackChainOf(row: Row): string[] {
  const chain: unknown[] = membersOf(row, 'fallback_chain').find(Array.isArray) ?? [];
  return chain.map(cleanText).filter((step) => step !== undefined);
}

export function momentOf(row: Row): number | undefined {
  return firstOf(membersOf(row, 'decided_at', 'committed_at', 'started_at', 'created_at'), finite);
}

/** The first site that the geometry names under these members, else the row's own. */
export function siteOf(row: Row, geometryMembers: readonly string[]): string | undefined {
  const geometry = geometryOf(row);
  return firstOf([...geometryMembers.map((name) => geometry[name]), memberOf(row, 'selected_site')], cleanText);
}

export function captureScopeOf(row: Row) {
  const projectId = textOf(row, 'project_id', 'selected_site');
  return { companyId: textOf(row, 'company_id'), workerId: textOf(row, 'worker_id'), projectId };
}

/** The owner's own, within its retention, and sensed in authorised hours from its start to its decision. */
export function maySendRow(row: Row, owner: CompleteSession | null): boolean {
  const scope = captureScopeOf(row);
  const moment = momentOf(row);
  if (!owner || row.captureOwnerVersion !== 1 || moment === undefined || !canUploadRawEvidence(row)) return false;
  if (scope.companyId !== owner.companyId || scope.workerId !== owner.workerId) return false;
  const [from, to] = ['started_at', 'decided_at'].map((name) => Number(memberOf(row, name) ?? moment));
  return getAttendanceCaptureRangeEligibility({ ...scope, from, to }).allowed;
}
