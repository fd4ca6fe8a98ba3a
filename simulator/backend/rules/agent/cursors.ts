import { refusal } from '../../define';

const MAX_PAGE = 100;

/** What changed after the cursor, oldest first. A cursor is the number of the last change that the phone has. */
export function changesAfter<Change extends { sequence: number }>(
  changes: readonly Change[],
  cursor: string | undefined,
  limit: number,
): { page: Change[]; hasMore: boolean } {
  if (cursor !== undefined && !/^\d+$/.test(cursor)) throw refusal('cursor_invalid', 'No page ended there');
  const later = changes
    .filter(({ sequence }) => sequence > Number(cursor ?? 0))
    .sort((a, b) => a.sequence - b.sequence);
  const page = later.slice(0, Math.min(Math.max(1, limit), MAX_PAGE));
  return { page, hasMore: later.length > page.length };
}

/** An empty page repeats the cursor that it was asked with. */
export const cursorAfter = (page: readonly { sequence: number }[], cursor: string | undefined) =>
  page.at(-1)?.sequence.toString() ?? cursor ?? null;

export const nextSequence = (rows: readonly { sequence: number }[]) =>
  rows.reduce((highest, { sequence }) => Math.max(highest, sequence), 0) + 1;
