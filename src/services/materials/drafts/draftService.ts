/*
 * Builds the store for a material form's draft, with one draft kept under each company and worker.
 * A DraftKind supplies what differs between forms: field readers, key, completeness and payload.
 * Drafts pass through checked, which rebuilds them field by field or throws. Once a draft has a
 * submission it is frozen: save takes only the identical draft, and inputOf turns it into what is
 * recorded.
 */
import { createDraftStore } from '@/services/foundation/drafts/draftStore';
import { type EntryDraft, frozenEntry } from '@/services/foundation/drafts/openEntry';
import type { CompleteSessionOwner } from '@/store/authStore';
import { isRecord } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import type { OfficePayload, OfficeTime } from '@/utils/time';

/** What both material forms ask for. Quantities stay as they were typed. */
export interface MaterialDraft extends EntryDraft {
  materialName: string;
  quantity: string;
  unit: string;
  materialId: string | null;
  taskId: string | null;
  submission: MaterialSubmission | null;
}

export interface MaterialSubmission {
  operationId: string;
  occurredAt: OfficeTime;
  /** Of what counts for a day. */
  occurredOnDayKey?: string;
}

/** Answers the fallback for what is missing, and undefined for what cannot be read. */
type FieldReader<Value> = (stored: unknown) => Value | undefined;

/**
 * Each field of a form needs a reader, also an optional one, so a field added without one does not
 * compile. Of the fields from EntryDraft only projectId and taskId are asked for.
 */
export type DraftFields<Draft extends MaterialDraft> = {
  [Name in Exclude<keyof Draft, Exclude<keyof EntryDraft, 'projectId' | 'taskId'>>]-?: FieldReader<Draft[Name]>;
};

export interface DraftKind<Draft extends MaterialDraft> {
  /** Begins the codes of its failures. */
  code: string;
  storageKey: string;
  receiptMismatch: string;
  actionType: 'material_request' | 'material_consumption';
  /** In the order in which they are stored: a frozen draft is known by its text. */
  fields: DraftFields<Draft>;
  /** Whether it counts for a day, and not only for a moment. */
  isOfDay: boolean;
  /** Whether it says enough to be sent. */
  isComplete(draft: Draft): boolean;
  /** Without absent fields, and always in one order: the outbox knows a repeat by its text. */
  payloadOf(draft: Draft): OfficePayload;
}

const LONGEST_OWNER_ID = 768;

/**
 * Only undefined counts as missing. A stored null goes to accepts, so a text field holding null is
 * unreadable, while an id field keeps it.
 */
export const field =
  <Value>(fallback: Value, accepts: (stored: unknown) => stored is Value): FieldReader<Value> =>
  (stored) => {
    if (stored === undefined) return fallback;
    return accepts(stored) ? stored : undefined;
  };

const isText = (value: unknown): value is string => typeof value === 'string';
const isTextOrNull = (value: unknown): value is string | null => value === null || isText(value);
const isUnit = (value: unknown): value is string => isText(value) && value.trim() !== '' && value.length <= 40;
/**
 * A colon is refused because keyOf joins the ids with colons: 'a:b' with 'c' would otherwise share
 * a key with 'a' and 'b:c'.
 */
const isOwnerId = (id: unknown) => isText(id) && id.trim() !== '' && id.length <= LONGEST_OWNER_ID && !id.includes(':');

/** An earlier version stored quantities as numbers. */
const quantityText: FieldReader<string> = (stored) =>
  Number.isFinite(stored) ? String(stored) : field('', isText)(stored);

export const textField = field('', isText);
export const idField = field(null, isTextOrNull);
export const materialFields = { materialName: textField, quantity: quantityText, unit: field('buc', isUnit) };
export const placeFields = { materialId: idField, projectId: idField, taskId: idField };

export type MaterialDraftService<Draft extends MaterialDraft> = ReturnType<typeof createDraftService<Draft>>;

/** One form for each worker. */
export function createDraftService<Draft extends MaterialDraft>(kind: DraftKind<Draft>) {
  const unreadable = () => new Error(`${kind.code}_unreadable`);

  function keyOf({ companyId, workerId }: CompleteSessionOwner): string {
    if (!isOwnerId(companyId) || !isOwnerId(workerId)) throw new Error(`${kind.code}_owner_required`);
    return `${kind.storageKey}:${companyId}:${workerId}`;
  }

  // A submission is valid only together with its draft, which must name a project and be complete.
  function isSubmission(submission: unknown, draft: Draft): boolean {
    if (!isRecord(submission)) return false;
    const { operationId, occurredAt, occurredOnDayKey } = submission;
    const hasIdentity = isText(operationId) && operationId.length <= 200 && /^field:[A-Za-z0-9:-]+$/.test(operationId);
    const hasTime = Number.isSafeInteger(occurredAt) && (occurredAt as number) > 0;
    // The day is worked out again from occurredAt, so a stored day that disagrees with its moment
    // makes the draft unreadable.
    const hasDay = !kind.isOfDay || occurredOnDayKey === toRomaniaDateKey(occurredAt as number);
    return hasIdentity && hasTime && hasDay && !!draft.projectId?.trim() && kind.isComplete(draft);
  }

  function checked(value: unknown): Draft {
    if (!isRecord(value)) throw unreadable();
    // Walks the kind's fields and not the stored ones: unknown names are dropped, and the order is
    // the same whatever the order in storage. save relies on that when it compares texts.
    const fields = Object.entries<FieldReader<unknown>>(kind.fields).map(([name, read]) => [name, read(value[name])]);
    if (fields.some(([, read]) => read === undefined)) throw unreadable();
    // An absent submission becomes null. The other three stay undefined when absent, and JSON
    // leaves them out of the text.
    const { submission = null, begunAt, correctsId, opening } = value;
    const begun = { begunAt, correctsId, opening };
    const draft = { ...Object.fromEntries(fields), submission, ...begun } as Draft;
    if (submission !== null && !isSubmission(submission, draft)) throw unreadable();
    return draft;
  }

  // Each reader gets undefined and answers its fallback, so an empty form has the unit 'buc'.
  const empty = () => checked({});

  const drafts = createDraftStore<CompleteSessionOwner, Draft>({
    code: kind.code,
    keyOf,
    empty,
    checked,
    idOf: ({ submission }) => submission?.operationId,
    // The unit does not count as content, since an untouched form has one already. Notes fall back
    // to an empty text because not each draft has them.
    hasContent: ({ submission, materialName, quantity, notes = '' }: Draft & { notes?: string }) =>
      !!submission || [materialName, quantity, notes].some((text) => text.trim() !== ''),
  });

  return {
    ...drafts,
    empty,
    receiptMismatch: kind.receiptMismatch,

    async save(owner: CompleteSessionOwner, draft: Draft): Promise<void> {
      // Checked before the store is touched, so an unreadable draft replaces nothing.
      const sound = checked(draft);
      await drafts.change(owner, (stored) => {
        // Saving the frozen draft again unchanged is harmless. Any other text is refused as
        // pending, or it would overwrite an entry whose operation id may already have been
        // recorded.
        const isOther = stored.submission && JSON.stringify(stored) !== JSON.stringify(sound);
        if (isOther) throw new Error(`${kind.code}_pending`);
        return sound;
      });
    },

    // Derives the day with the same function that isSubmission checks it with, so the two must
    // change together.
    identify: (operationId: string, occurredAt: OfficeTime): MaterialSubmission => ({
      ...{ operationId, occurredAt },
      ...(kind.isOfDay && { occurredOnDayKey: toRomaniaDateKey(occurredAt) }),
    }),

    /** The frozen draft as the mobile agent records it. */
    inputOf(owner: CompleteSessionOwner, draft: Draft) {
      // Called only for its check: it throws when the owner's ids cannot make a key.
      keyOf(owner);
      const sound = checked(draft);
      const entry = frozenEntry(owner, sound);
      // A draft without a frozen entry has no operation id to record, so prepare has to come
      // before this.
      if (!entry) throw new Error(`${kind.code}_not_prepared`);
      return { ...entry, actionType: kind.actionType, payload: kind.payloadOf(sound) };
    },
  };
}
