import { FIELD_SUBJECT_TYPES } from '@/database/mobileAgentV1';
import { trimmedOrNull } from '@/utils/plainData';

/** A route's parameter may come several times, or blank. */
export const oneParam = (value: unknown): string | undefined =>
  trimmedOrNull(Array.isArray(value) ? value[0] : value) ?? undefined;

export const subjectTypeParam = (value: unknown) => FIELD_SUBJECT_TYPES.find((type) => type === oneParam(value));
