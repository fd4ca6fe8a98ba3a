import { isRecord, type PlainRecord } from '@/utils/plainData';

/** Somebody at the company has corrected the entry. The backend says so by any of these signs. */
export function isCorrected({
  sourceCorrectionRevision,
  manualEntryPolicy,
  humanProtectedFields,
}: PlainRecord): boolean {
  return (
    Number(sourceCorrectionRevision) > 0 ||
    (isRecord(manualEntryPolicy) && manualEntryPolicy.intent === 'correction') ||
    (Array.isArray(humanProtectedFields) && humanProtectedFields.some((field) => field !== 'notes'))
  );
}

/** The same rule in SQL, for the copy of an official entry. */
export const isCorrectedCopy = (official: string) => `(
  ifnull(${official}.body_json ->> 'sourceCorrectionRevision', 0) > 0
  OR ifnull(${official}.body_json ->> '$.manualEntryPolicy.intent', '') = 'correction'
  OR ifnull(${official}.body_json ->> 'humanProtectedFields', '[]') NOT IN ('[]', '["notes"]'))`;
