import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import { isSealed, openText } from '../seal';
import { PART_OF_LIST } from './listLayout';

/** Stands in a text for members of its lists that lie sealed there. Within a JSON text its quotes would be marked. */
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

type Cover = (members: readonly string[]) => Promise<readonly string[]>;

/** How deep a record lies in a text that holds them by their keys. */
const RECORD_LEVEL = 2;

/** Writes a JSON value with its lists and records covered. */
async function write(value: unknown, cover: Cover, level = 0): Promise<string> {
  if (Array.isArray(value)) return `[${(await cover(value.map((member) => JSON.stringify(member)))).join()}]`;
  if (!isRecord(value)) return JSON.stringify(value);
  if (level === RECORD_LEVEL) return (await cover([JSON.stringify(value)])).join();
  const members: string[] = [];
  for (const [key, member] of Object.entries(value)) {
    members.push(`${JSON.stringify(key)}:${await write(member, cover, level + 1)}`);
  }
  return `{${members.join()}}`;
}

type Seal = (text: string) => Promise<string>;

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
      const text = await openMembers(await openText(entry));
      await write(
        attempt(() => JSON.parse(text)),
        async (members) => {
          for (const member of members) {
            left.places.set(member, Math.floor(length / PART_OF_LIST));
            length += member.length;
          }
          return members;
        },
      );
      return left;
    }
    for (const [place, [piece, sealed]] of [...entry.matchAll(PIECE)].entries()) {
      const members = (JSON.parse(`[${await openPiece(sealed!)}]`) as unknown[]).map((one) => JSON.stringify(one));
      for (const member of members) left.places.set(member, place);
      left.pieces.set(members.join(), piece);
    }
    return left;
  }

  /** The list as it may lie there. A piece of which a part has gone is sealed anew. */
  async cover(members: readonly string[], seal: Seal): Promise<string[]> {
    const pieces = new Map<string, string>();
    const covered = await this.coverRuns(members, seal, pieces);
    this.pieces = pieces;
    return covered;
  }

  /** The same for a whole text. One that is no JSON holds no members. */
  async coverText(text: string, seal: Seal): Promise<string> {
    const value: unknown = attempt(() => JSON.parse(text));
    if (typeof value !== 'object') return text;
    const pieces = new Map<string, string>();
    const covered = await write(value, (members) => this.coverRuns(members, seal, pieces));
    this.pieces = pieces;
    return covered;
  }

  private async coverRuns(members: readonly string[], seal: Seal, pieces: Map<string, string>): Promise<string[]> {
    const runs: { place: number | undefined; members: string[] }[] = [];
    for (const member of members) {
      const place = this.places.get(member);
      const last = runs.at(-1);
      if (last && last.place === place) last.members.push(member);
      else runs.push({ place, members: [member] });
    }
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
    return covered;
  }
}
