import { createHash } from 'node:crypto';
import type { Collection, Journal } from '../journal';

export interface PackScope {
  companyId: string;
  workerId: string;
  installKeyId: string;
  projectId: string;
  source: string;
  epoch: string;
}

export interface Pack extends PackScope {
  fromSequence: number;
  toSequence: number;
  baselineCompleteSequence: number;
  previousPackId: string | null;
}

/** How far the recovery copy of one project reaches. */
export interface Stream extends PackScope {
  throughSequence: number;
  baselineSequence: number;
  packId: string;
  draftId: string | null;
  /** Orders the epochs of one project: the latest one counts. */
  order: number;
}

export const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex');

export function sealReceipt(pack: Pack, packId: string): Record<string, unknown> {
  const { companyId, workerId, projectId, installKeyId, source, epoch, fromSequence, toSequence } = pack;
  const scope = { companyId, workerId, projectId, installKeyId, source, epoch };
  return { state: 'sealed', packId, ...scope, fromSequence, toSequence };
}

/** The packs that the application has handed over, one unbroken stream a project. */
export class RecoveryPacks {
  private readonly streams: Collection<Stream>;

  constructor(journal: Journal) {
    this.streams = journal.collection('recoveryStreams');
  }

  cursor(scope: PackScope): { afterSequence: number; previousPackId: string | null } {
    const stream = this.streams.get(this.keyOf(scope));
    return { afterSequence: stream?.throughSequence ?? 0, previousPackId: stream?.packId ?? null };
  }

  stage(text: string): Record<string, unknown> {
    const pack = JSON.parse(text) as Pack;
    const packId = sha256(text);
    const stream = this.streams.get(this.keyOf(pack));
    if (stream?.packId !== packId) {
      const { afterSequence, previousPackId } = this.cursor(pack);
      if (pack.fromSequence !== afterSequence + 1 || pack.previousPackId !== previousPackId) {
        throw new Error('recovery_pack_out_of_order');
      }
      this.put(pack, packId, pack.toSequence, pack.baselineCompleteSequence, stream?.draftId ?? null);
    }
    return sealReceipt(pack, packId);
  }

  put(
    scope: PackScope,
    packId: string,
    throughSequence: number,
    baselineSequence: number,
    draftId: string | null,
  ): void {
    const { companyId, workerId, installKeyId, projectId, source, epoch } = scope;
    const key = this.keyOf(scope);
    const order = this.streams.get(key)?.order ?? this.streams.all().length;
    this.streams.set(key, {
      ...{ companyId, workerId, installKeyId, projectId, source, epoch },
      ...{ packId, throughSequence, baselineSequence, draftId, order },
    });
  }

  /** What the copy holds of a project, or null. */
  latest(owner: Pick<PackScope, 'companyId' | 'workerId' | 'installKeyId'>, projectId: string): Stream | null {
    const streams = this.streams
      .all()
      .filter(
        (stream) =>
          stream.companyId === owner.companyId &&
          stream.workerId === owner.workerId &&
          stream.installKeyId === owner.installKeyId &&
          stream.projectId === projectId,
      )
      .sort((a, b) => a.order - b.order);
    return streams.at(-1) ?? null;
  }

  private keyOf(scope: PackScope): string {
    const { companyId, workerId, installKeyId, projectId, source, epoch } = scope;
    return JSON.stringify([companyId, workerId, installKeyId, projectId, source, epoch]);
  }
}
