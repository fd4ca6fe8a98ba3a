/*
 * Refuses a malformed or oversized page before a transaction is opened, stopping at the first
 * check that fails. The subject page is optional and is held to its own protocol version.
 */
import { demand } from '@/utils/importValues';
import { MOBILE_AGENT_V1_CAPABILITY_MANIFEST as MANIFEST } from '../../capabilityManifest';
import type { FieldSubjectSyncPage, PulledPageInput } from '../../types';
import { assertScope } from '../checks';
import { isNegotiation } from './state';

const MOST_ENTRIES = 200;
const MAX_CURSOR_CHARS = 4096;

/** What can be said against a page without a look into the database. */
export function assertPage(page: PulledPageInput): void {
  assertScope(page.scope);
  demand(
    page.protocolVersion === MANIFEST.protocolVersion,
    `unsupported mobile agent pull protocol ${page.protocolVersion}`,
  );
  demand(typeof page.runtimeEnabled === 'boolean', 'mobile agent runtimeEnabled flag is invalid');
  demand(isNegotiation(page.negotiation), 'mobile agent negotiation payload is invalid');
  // The limit holds for each list by itself: 200 commands together with 200 cancellations pass,
  // 201 of either do not.
  demand(page.commands.length <= MOST_ENTRIES, `pull page exceeds ${MOST_ENTRIES} commands`);
  demand(page.cancellations.length <= MOST_ENTRIES, `pull page exceeds ${MOST_ENTRIES} cancellation tombstones`);
  if (page.subjectSync) assertSubjectPage(page.subjectSync);
  demand(cursorsFit(page), 'pull cursor exceeds the local safety limit');
}

function assertSubjectPage(page: FieldSubjectSyncPage): void {
  // The shape has to be proved first, since the length of the snapshots is read right after.
  demand(
    page.protocolVersion === MANIFEST.fieldSubjects.protocolVersion &&
      Array.isArray(page.snapshots) &&
      typeof page.hasMore === 'boolean',
    'field subject sync page is invalid',
  );
  demand(page.snapshots.length <= MOST_ENTRIES, 'field subject sync page exceeds the local safety limit');
  demand(cursorsFit(page), 'field subject cursor exceeds the local safety limit');
}

function cursorsFit({ fromCursor, nextCursor }: PulledPageInput | FieldSubjectSyncPage): boolean {
  // A null cursor counts as 0 characters and passes. 4096 characters still fit, 4097 do not.
  return [fromCursor, nextCursor].every((cursor) => (cursor?.length ?? 0) <= MAX_CURSOR_CHARS);
}
