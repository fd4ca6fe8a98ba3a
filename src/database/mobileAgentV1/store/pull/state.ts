/*
 * Keeps what a pull has to remember for one scope as small texts in the meta store: two cursors,
 * the negotiation and two flags. The exported getters go through getEntry, which checks the scope
 * before it opens a connection, and then turn the text back into a value. readEntry and writeEntry
 * take an open connection and do not check the scope, so their callers must have done so. Absent
 * or unreadable text never throws here; it becomes null, false or the "manifest_required"
 * negotiation.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { isRecord } from '@/utils/plainData';
import { readMeta, writeMeta } from '../../meta';
import { isOneOf } from '../../typeLists';
import type { MobileAgentPullNegotiation, MobileAgentScope } from '../../types';
import { assertScope } from '../checks';
import type { ConnectionSource } from '../context';
import { parseJsonObject } from '../rows';

type EntryName =
  | 'pull_cursor'
  | 'field_subject_pull_cursor_v1'
  | 'field_subjects_left_v1'
  | 'pull_initialized'
  | 'pull_negotiation_v2'
  | 'runtime_enabled_v2';

/**
 * Stands for a null cursor, since an entry holds text. encodeCursor writes it and decodeCursor
 * turns it back, so the two must change together.
 */
const NULL_CURSOR = '__mobile_agent_null_cursor__';
const NEGOTIATION_STATUSES = ['ready', 'manifest_required', 'unsupported_command'];

/** The generation is part of the key: every sign-in pulls from the beginning. */
function scopeKey({ companyId, workerId, sessionGeneration, deviceId }: MobileAgentScope, name: EntryName): string {
  // Each part is escaped before joining, so a colon inside an id cannot shift the borders: "a:b"
  // becomes "a%3Ab", and two different scopes never share a key.
  return ['scope', companyId, workerId, sessionGeneration, deviceId, name].map(encodeURIComponent).join(':');
}

export function readEntry(db: SqliteConnection, scope: MobileAgentScope, name: EntryName) {
  return readMeta(db, scopeKey(scope, name));
}

export function writeEntry(db: SqliteConnection, scope: MobileAgentScope, name: EntryName, value: string, now: number) {
  return writeMeta(db, scopeKey(scope, name), value, now);
}

export function encodeCursor(cursor: string | null): string {
  return cursor ?? NULL_CURSOR;
}

export function decodeCursor(value: string | null): string | null {
  // An absent entry, an empty text and the marker all give null, so a caller cannot tell "never
  // pulled" from "pulled, and the cursor was null".
  return !value || value === NULL_CURSOR ? null : value;
}

export function isNegotiation(value: unknown): value is MobileAgentPullNegotiation {
  // Looks at the status and at whether the command types are an array. The elements of that array
  // and blockedCommand are not checked.
  return isRecord(value) && isOneOf(NEGOTIATION_STATUSES, value.status) && Array.isArray(value.supportedCommandTypes);
}

async function getEntry(source: ConnectionSource, scope: MobileAgentScope, name: EntryName) {
  assertScope(scope);
  return readEntry(await source.getDb(), scope, name);
}

export async function getPullCursor(source: ConnectionSource, scope: MobileAgentScope) {
  return decodeCursor(await getEntry(source, scope, 'pull_cursor'));
}

export async function getFieldSubjectPullCursor(source: ConnectionSource, scope: MobileAgentScope) {
  return decodeCursor(await getEntry(source, scope, 'field_subject_pull_cursor_v1'));
}

/** Whether the server had more of them than this phone has brought since the sign-in. */
export async function hasFieldSubjectsLeft(source: ConnectionSource, scope: MobileAgentScope): Promise<boolean> {
  return (await getEntry(source, scope, 'field_subjects_left_v1')) === 'true';
}

export async function getNegotiationState(
  source: ConnectionSource,
  scope: MobileAgentScope,
): Promise<MobileAgentPullNegotiation> {
  const stored = parseJsonObject(await getEntry(source, scope, 'pull_negotiation_v2'));
  // With nothing stored, parseJsonObject gives an empty object, which is no negotiation, so a new
  // scope starts by needing a manifest.
  return isNegotiation(stored)
    ? stored
    : { status: 'manifest_required', supportedCommandTypes: [], blockedCommand: null };
}

/** Null until a page of this scope has said. */
export async function getRuntimeEnabledState(source: ConnectionSource, scope: MobileAgentScope) {
  const stored = await getEntry(source, scope, 'runtime_enabled_v2');
  // Any text other than the two words counts as unsaid, which keeps "switched off" (false) apart
  // from "not known yet" (null).
  return stored === 'true' || stored === 'false' ? stored === 'true' : null;
}
