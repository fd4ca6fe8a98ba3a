/*
 * Copies a project's present rows into a native draft, page by page through the sources, and
 * closes it with a barrier record. Each call makes sure the project is unchanged, begins the
 * draft, reads a page in one transaction, seals it, and records the advance in a second
 * transaction. The job row carries position, numbering and the previous pack from call to call. If
 * the process dies after sealing but before the second transaction, the next call reads and seals
 * the same page again.
 */
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { RECOVERY_EXPORT_SOURCES, recoveryRecordJson } from '@/database/offlineV2/schema/recoveryExport';
import { byteBoundedPrefix, bytesOf, pageLimit, type Sized } from '../export/budget';
import { toPackRow } from '../export/packRow';
import { sealedPackId } from '../export/sealReceipt';
import { agreeIn, barrierRecord, buildPack, demand, importObject, pick, type RecoveryPackRecord } from '../formats';
import { OF_PROJECT, projectKey, type RecoveryProjectScope, SCOPE_MEMBERS } from '../scope';
import {
  changeJob,
  isQuiet,
  OWNER_CHANGED,
  presentResult,
  type Rebase,
  type RebaseJob,
  type RecoveryRebaseResult,
  readJob,
} from './job';

export interface RebaseStep extends Rebase {
  /** The draft begins only once the old copy, of this epoch, is verified up to the cut. */
  verifiedEpoch?: string;
  limit?: number;
}

/**
 * The records of one page, and where the job stands once they are sealed.
 */
interface DraftPage {
  records: RecoveryPackRecord[];
  next: Pick<RebaseJob, 'source_index' | 'after_key' | 'phase'>;
}

/** Copies one page of today's rows into the draft. Any change to the project meanwhile ends the draft. */
export async function capturePage(step: RebaseStep, job: RebaseJob): Promise<RecoveryRebaseResult> {
  const { db, isCurrent } = step;
  if (!(await isQuiet(step, job))) return abandon(step, job);
  // This runs for each page and not just the first, so the core must accept a draft id that it
  // already knows.
  if (!(await beginDraft(step, job))) return { phase: 'waiting' };
  if (!isCurrent()) return OWNER_CHANGED;

  // Tests the job and the project in the same transaction as the work, so nothing can slip in
  // between. 'overtaken' means that the owner or the job has changed, and the draft is not this
  // call's to abandon. 'changed' means that the project has moved past the cut, which makes the
  // draft useless.
  const whileUndisturbed = <T>(label: string, work: () => Promise<T>) =>
    runAtomicTransaction(db, label, async () => {
      const stored = await readJob(step);
      if (!isCurrent() || !stored || !agreeIn(stored, job, ['draft_id', 'revision'])) return 'overtaken';
      return (await isQuiet(step, job)) ? work() : 'changed';
    });

  const page = await whileUndisturbed('recovery_rebase_read_page', () => readPage(step, job));
  if (page === 'changed') return abandon(step, job);
  if (page === 'overtaken' || !isCurrent()) return presentResult(step);
  // A source with no rows left gives an empty page; there is nothing to seal, and just the move to
  // the next source is committed.
  const sealed = page.records.length > 0 ? await seal(step, job, page) : {};
  const outcome = await whileUndisturbed('recovery_rebase_commit_page', () =>
    changeJob(step, job, { ...page.next, ...sealed }),
  );
  return outcome === 'changed' ? abandon(step, job) : presentResult(step);
}

function streamOf({ owner }: Rebase, { epoch }: RebaseJob): RecoveryProjectScope {
  return { ...pick(owner, [...SCOPE_MEMBERS, 'projectId']), source: 'offline_v2', epoch };
}

/** False while the native core is not ready for it. */
async function beginDraft(step: RebaseStep, job: RebaseJob): Promise<boolean> {
  const { native, verifiedEpoch } = step;
  const isVerified = verifiedEpoch !== undefined;
  // Without a verified epoch this is empty: nothing more is sent, and the comparison with the
  // answer has no members to fail on.
  const expected = isVerified ? { expectedEpoch: verifiedEpoch, expectedSequence: job.source_cut_sequence } : {};
  const begin = isVerified ? native.beginVerified : native.begin;
  demand(begin, 'recovery_verified_cut_unavailable');
  const answer = await begin({ ...streamOf(step, job), draftId: job.draft_id, ...expected });
  demand(importObject(answer) && answer.draftId === job.draft_id, 'recovery_capture_receipt');
  if (isVerified && answer.phase === 'waiting') return false;
  demand(answer.phase === 'capturing' && agreeIn(answer, expected, Object.keys(expected)), 'recovery_capture_receipt');
  return true;
}

async function readPage({ db, owner, limit }: RebaseStep, job: RebaseJob): Promise<DraftPage> {
  // A page that is read again after a kill must give the very pack that was sealed before.
  const size = job.page_limit || pageLimit(limit);
  if (job.page_limit === 0) {
    // The revision is left alone on purpose of the check at the commit: were it raised here, this
    // very call would find its job overtaken.
    await db.run('UPDATE recovery_rebase_jobs_v1 SET page_limit = ? WHERE draft_id = ?', [size, job.draft_id]);
  }
  const { source_index: index, wire_sequence: sealedThrough } = job;
  const source = RECOVERY_EXPORT_SOURCES[index];
  // Past the last source all rows are copied. The barrier takes the next number, 41 after 40
  // sealed records, and the job becomes frozen.
  if (!source) {
    const next = { source_index: index, after_key: '', phase: 'frozen' } as const;
    return { records: [barrierRecord(owner, sealedThrough + 1)], next };
  }

  const { table, keyColumn } = source;
  const record = recoveryRecordJson(source, 'r');
  // Goes on after the last key copied instead of counting an offset, in the order of the key
  // column.
  const read = <Row>(column: string, count: number) =>
    db.all<Row & { id: string }>(
      `SELECT ${keyColumn} AS id, ${column} FROM ${table} r INDEXED BY idx_recovery_scope_${table}
       WHERE ${OF_PROJECT} AND ${keyColumn} > ? ORDER BY ${keyColumn} LIMIT ?`,
      [...projectKey(owner), job.after_key, count],
    );
  // Sizes are read first, so that the texts are loaded only as far as the byte budget allows.
  const sizes = await read<Sized>(bytesOf(record), size);
  const rows = await read<{ text: string }>(
    `${record} AS text`,
    byteBoundedPrefix(sizes, ({ id }) => 512 + 6 * id.length),
  );
  // Undefined when the source is used up: fewer rows than asked for, and none cut off by the byte
  // budget. With a size of 50 and 30 rows left, reading all 30 moves on to the next source; if 20
  // fit, the 20th id becomes after_key. When exactly 50 are left, one more, empty page follows.
  const last = sizes.length < size && rows.length === sizes.length ? undefined : rows.at(-1);
  return {
    records: rows.map(({ id, text }, position) => ({
      sequence: sealedThrough + position + 1,
      sourceTable: table,
      recordId: id,
      changeKind: 'upsert',
      record: toPackRow(text),
    })),
    next: { source_index: last ? index : index + 1, after_key: last?.id ?? '', phase: 'capturing' },
  };
}

/**
 * Numbers go on from the job: after 40, a page of 10 covers 41 to 50. Only the page with the
 * barrier carries a complete baseline. The returned fields must be committed, as the next pack
 * builds on them.
 */
async function seal(step: Rebase, job: RebaseJob, { records, next }: DraftPage): Promise<Partial<RebaseJob>> {
  const toSequence = job.wire_sequence + records.length;
  const baselineCompleteSequence = next.phase === 'frozen' ? toSequence : null;
  const page = { fromSequence: job.wire_sequence + 1, toSequence, baselineCompleteSequence, records };
  const pack = buildPack(streamOf(step, job), page, job.previous_pack_id);
  const receipt = await step.native.seal({ draftId: job.draft_id, plaintext: JSON.stringify(pack) });
  return { wire_sequence: toSequence, previous_pack_id: sealedPackId(receipt, pack) };
}

/**
 * The job is marked first and the native draft dropped after it, so a draft is not dropped while
 * its job still counts on it.
 */
async function abandon(step: Rebase, job: RebaseJob): Promise<RecoveryRebaseResult> {
  const stored = await runAtomicTransaction(step.db, 'recovery_rebase_abandon', async () => {
    if (!step.isCurrent()) return null;
    await changeJob(step, job, { phase: 'abandoned' });
    return readJob(step);
  });
  // changeJob does nothing if the phase has moved on, so the stored row decides. It may have been
  // abandoned by another call already; the core is then told again.
  if (stored?.draft_id === job.draft_id && stored.phase === 'abandoned' && step.isCurrent()) {
    await step.native.abandon({ draftId: job.draft_id });
  }
  return presentResult(step);
}
