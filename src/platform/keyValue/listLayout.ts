/** From here on members of a list lie in a part of their own. */
export const PART_OF_LIST = 64_000;

/** It is written once, and loses its first members as the list does. */
export interface PartOfList {
  /** None before it is written. */
  id: string | null;
  members: readonly string[];
  /** The first member that is still in the list. */
  from: number;
}

interface ListLayout {
  before: readonly string[];
  parts: PartOfList[];
  after: readonly string[];
}

export const lengthOf = (texts: readonly string[]) => texts.reduce((sum, { length }) => sum + length, 0);
const isShort = (members: readonly string[]) => lengthOf(members) < PART_OF_LIST;

/** Only the last may be short. */
function toParts(members: readonly string[]): PartOfList[] {
  const pieces: string[][] = [];
  let length = PART_OF_LIST;
  for (const member of members) {
    if (length >= PART_OF_LIST) {
      pieces.push([]);
      length = 0;
    }
    pieces.at(-1)!.push(member);
    length += member.length;
  }
  return pieces.map((piece) => ({ id: null, members: piece, from: 0 }));
}

/**
 * What has to be written of a changed list: new parts, and the few members before and after all parts. Lists grow at one end
 * and lose what is old at the other, so that most parts are kept.
 */
export function layOutList(members: readonly string[], lying: readonly PartOfList[]): ListLayout {
  const parts: PartOfList[] = [];
  let before: readonly string[] = [];
  let end = 0;
  for (const part of lying) {
    const last = members.indexOf(part.members.at(-1)!, end);
    let [start, from] = [last + 1, part.members.length];
    while (start > end && from > 0 && members[start - 1] === part.members[from - 1]) {
      start -= 1;
      from -= 1;
    }
    if (last < 0 || (from > 0 && start > end)) continue;

    const changed = members.slice(end, start);
    if (parts.length === 0 && isShort(changed)) before = changed;
    else parts.push(...toParts(changed));
    end = last + 1;
    // The caller's own texts: comparing them once more takes no look at what they say.
    parts.push({ ...part, from, members: [...part.members.slice(0, from), ...members.slice(start, end)] });
  }
  const rest = toParts(members.slice(end));
  const after = isShort(rest.at(-1)?.members ?? []) ? (rest.pop()?.members ?? []) : [];
  return { before, parts: [...parts, ...rest], after };
}
