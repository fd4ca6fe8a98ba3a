import { isSealed, openText } from '../seal';
import { PART_OF_LIST } from './listLayout';

/** Stands in a list for members that lie sealed there. Within a JSON text its quotes would be marked. */
const PIECE = /\{"left":"(sealed: [0-9a-f]{56,})"\}/g;
const BEGINNING = '{"left":"sealed: ';

/** What nobody can ever open must not make the rest of the list unreadable. */
async function openPiece(sealed: string): Promise<string> {
  const members = await openText(sealed);
  return isSealed(members) ? 'null' : members;
}

export const hasLeft = (entry: string | null): entry is string =>
  entry?.includes(BEGINNING) === true || isSealed(entry);

/** The whole text, with what lies sealed in it. */
export async function openMembers(text: string): Promise<string> {
  if (!text.includes(BEGINNING)) return text;
  const opened = await Promise.all([...text.matchAll(PIECE)].map(([, sealed]) => openPiece(sealed!)));
  return text.replace(PIECE, () => opened.shift()!);
}

function membersOf(list: string): string[] {
  const members: unknown = JSON.parse(list);
  return Array.isArray(members) ? members.map((member) => JSON.stringify(member)) : [];
}

/** What earlier workers have left in a list to which the next one writes. It lies in pieces, each of them sealed once. */
export class LeftMembers {
  /** In which piece each member lies. */
  private readonly places = new Map<string, number>();
  /** The pieces as they lie there, by what they hold. */
  private pieces = new Map<string, string>();

  /** Of an entry that is sealed as a whole, or in pieces. */
  static async in(entry: string): Promise<LeftMembers> {
    const left = new LeftMembers();
    const isWhole: boolean = isSealed(entry);
    if (isWhole) {
      let length = 0;
      for (const member of membersOf(await openMembers(await openText(entry)))) {
        left.places.set(member, Math.floor(length / PART_OF_LIST));
        length += member.length;
      }
      return left;
    }
    for (const [place, [piece, sealed]] of [...entry.matchAll(PIECE)].entries()) {
      const members = membersOf(`[${await openPiece(sealed!)}]`);
      for (const member of members) left.places.set(member, place);
      left.pieces.set(members.join(), piece);
    }
    return left;
  }

  /** The list as it may lie there. A piece of which a part has gone is sealed anew. */
  async cover(members: readonly string[], seal: (text: string) => Promise<string>): Promise<string[]> {
    const runs: { place: number | undefined; members: string[] }[] = [];
    for (const member of members) {
      const place = this.places.get(member);
      const last = runs.at(-1);
      if (last && last.place === place) last.members.push(member);
      else runs.push({ place, members: [member] });
    }
    const pieces = new Map<string, string>();
    const covered: string[] = [];
    for (const run of runs) {
      if (run.place === undefined) {
        covered.push(...run.members);
        continue;
      }
      const text = run.members.join();
      const piece = this.pieces.get(text) ?? `{"left":"${await seal(text)}"}`;
      pieces.set(text, piece);
      covered.push(piece);
    }
    this.pieces = pieces;
    return covered;
  }
}
