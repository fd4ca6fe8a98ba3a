import { keyValue } from '#platform/keyValue';
import { createKeyedChain } from '@/utils/async';
import { Listeners } from '@/utils/listeners';
import { dropUndefined } from '@/utils/plainData';
import { asNow, type Meant, meantOf, meantWith, type Opening, openedWith, type Place, withMeant } from './meant';

const MOST_CHARACTERS = 32_768;

/** One without any content leaves nothing behind. */
const store = (key: string, text: string) => (text === '{}' ? keyValue.removeItem(key) : keyValue.setItem(key, text));

export interface DraftKind<Scope, Draft> {
  /** Begins the codes of its failures. */
  code: string;
  /** Of its JSON. Left out for a form whose fields are all short. */
  mostCharacters?: number;
  /** Without the session's generation: the same worker finds the draft again after a new sign-in. */
  keyOf(scope: Scope): string;
  empty(scope: Scope): Draft;
  /** Throws for what is no draft of this kind. */
  checked(value: unknown, scope: Scope): Draft;
  /** Names exactly what was sent: a draft with another id has been written since. */
  idOf(draft: Draft): string | undefined;
  /**
   * Whether its worker has written anything: only that fixes its day, site and task, and stands against a refused entry. What
   * is sent as of now has none.
   */
  hasContent?(draft: Draft): boolean;
}

export type DraftStore<Scope, Draft extends object> = Omit<ReturnType<typeof createDraftStore<Scope, Draft>>, 'change'>;

/** What workers have begun to write, a text for each scope. One that cannot be read is never taken for an empty one. */
export function createDraftStore<Scope, Draft extends object>(kind: DraftKind<Scope, Draft>) {
  const inTurn = createKeyedChain();
  const refills = new Listeners();

  function bounded(text: string): string {
    if (text.length > (kind.mostCharacters ?? MOST_CHARACTERS)) throw new Error(`${kind.code}_unreadable`);
    return text;
  }

  const textOf = (scope: Scope, draft: Draft) => bounded(JSON.stringify(kind.checked(draft, scope)));

  async function read(scope: Scope): Promise<Draft> {
    const text = await keyValue.getItem(kind.keyOf(scope));
    if (text === null) return kind.empty(scope);
    const stored: unknown = JSON.parse(bounded(text));
    return left(scope, kind.checked(asNow(stored, kind.empty(scope)), scope));
  }

  const hasContent = (draft: Draft): boolean => kind.hasContent?.(draft) !== false;

  /** What it is about, once something was written. */
  const meant = (draft: Draft): Meant | undefined => meantOf(draft, hasContent(draft));

  const openingOf = (draft: Draft & { opening?: Opening }) => draft.opening;

  /** As its worker leaves it. Of a refused entry that he has emptied, which was opened for nothing, nothing is left. */
  const left = (scope: Scope, draft: Draft): Draft =>
    hasContent(draft) || openingOf(draft) ? draft : kind.empty(scope);

  /**
   * As he finds it. Without words it belongs to its day, and to the site and task for which it was opened: for anything else
   * the form is empty.
   */
  function found(draft: Draft, empty: Draft): Draft {
    const isOfIt = () => JSON.stringify(openingOf(draft)) === JSON.stringify(openingOf(empty));
    return hasContent(draft) || meant(draft) || isOfIt() ? draft : empty;
  }

  /** Whether he has written or tapped anything. */
  function isBegun(draft: Draft, empty: Draft): boolean {
    const opening = openingOf(draft);
    const untouched = Object.entries(opening ? openedWith(empty, opening) : {});
    const isTapped = ([name, before]: [string, unknown]) =>
      before !== kind.idOf(empty) && before !== draft[name as keyof Draft];
    return hasContent(draft) || untouched.some(isTapped);
  }

  /** Answers what is stored afterwards. */
  async function change(scope: Scope, nextOf: (stored: Draft) => Draft): Promise<Draft> {
    const key = kind.keyOf(scope);
    return inTurn(key, async () => {
      const stored = await read(scope);
      const next = nextOf(stored);
      if (next !== stored) await store(key, textOf(scope, next));
      return next;
    });
  }

  return {
    ...kind,
    change,
    left,
    found,
    isBegun,
    meantOf: meant,

    /** After each edit. `here` is what the worker sees as its site and task. */
    edited(draft: Draft, here?: Place): Draft {
      return kind.hasContent ? withMeant(draft, meantWith(hasContent(draft), meant(draft), here)) : draft;
    },

    async load(scope: Scope): Promise<Draft> {
      return inTurn(kind.keyOf(scope), () => read(scope));
    },

    async save(scope: Scope, draft: Draft): Promise<void> {
      const key = kind.keyOf(scope);
      const text = textOf(scope, draft);
      await inTurn(key, () => store(key, text));
    },

    /** As if the worker had written it, unless he has begun something there: also in a form that is open. */
    async refill(scope: Scope, written: Partial<Draft>, about: Meant): Promise<void> {
      await change(scope, (stored) =>
        hasContent(stored) ? stored : withMeant({ ...kind.empty(scope), ...dropUndefined(written) }, about),
      );
      refills.tell();
    },
    onRefill: refills.add,

    /** Empties the draft that was sent under this id, and no other. */
    clearSubmitted: (scope: Scope, id: string): Promise<Draft> =>
      change(scope, (stored) => (kind.idOf(stored) === id ? kind.empty(scope) : stored)),
  };
}
