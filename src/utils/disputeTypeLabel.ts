/**
 * Maps the type of a dispute to its Romanian label; an unlisted type, null included, gets the
 * general word instead of an error.
 */
const LABELS = new Map<unknown, string>([
  ['missing_hours', 'Ore lipsă'],
  ['wrong_hours', 'Ore greșite'],
  ['missing_entry', 'Pontaj lipsă'],
  ['wrong_project', 'Locație greșită'],
  ['overtime_dispute', 'Ore suplimentare'],
]);

/** In Romanian, to be looked up. */
export function disputeTypeLabel(type: unknown): string {
  return LABELS.get(type) ?? 'Contestație';
}
