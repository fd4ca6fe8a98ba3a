/*
 * Gives an unchecked payload its type: the cast at the end holds only because a payload that
 * breaks the validators has already thrown.
 */
import type { ObjectType, PropertyValidators } from 'convex/values';
import { problemWithFields, refusal } from '../define';

/** The payload, or a refusal with this code. */
export function checked<Fields extends PropertyValidators>(
  fields: Fields,
  payload: unknown,
  code: string,
): ObjectType<Fields> {
  const problem = problemWithFields(fields, payload, 'payload');
  if (problem) throw refusal(code, problem);
  return payload as ObjectType<Fields>;
}
