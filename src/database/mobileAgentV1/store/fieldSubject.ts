/*
 * Checks the subject of a field action before it is stored and rebuilds it from its three columns
 * when a row is read back.
 */
import { demand } from '@/utils/importValues';
import type { Columns } from '../../sql';
import { FIELD_SUBJECT_TYPES, isOneOf } from '../typeLists';
import type { FieldSubject } from '../types';
import { assertNonEmpty } from './checks';
import { toRecord } from './rows';

const MAX_ID_CHARS = 200;

export const MAX_FIELD_PAYLOAD_CHARS = 131_072;

/**
 * The project is optional and counts as length zero when absent. Either id may have 200
 * characters, but not 201; only the subject id must be filled.
 */
export function assertFieldSubject({ subjectType, subjectId, projectId }: FieldSubject): void {
  demand(isOneOf(FIELD_SUBJECT_TYPES, subjectType), 'field subject type is invalid');
  assertNonEmpty(subjectId, 'field subject id');
  demand(
    subjectId.length <= MAX_ID_CHARS && (projectId?.length ?? 0) <= MAX_ID_CHARS,
    'field subject identifier exceeds the safety limit',
  );
}

/** The record of a row whose three subject columns become one `subject`. */
export function toRecordWithSubject<Item>({ subject_type, subject_id, project_id, ...others }: Columns): Item {
  return {
    ...toRecord<Item>(others),
    subject: { subjectType: subject_type, subjectId: subject_id, projectId: project_id },
  };
}
