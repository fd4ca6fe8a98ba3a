/*
 * Keeps the place in the two pack chains of a project, which are walked from the newest pack back
 * to the oldest, first the native one and then the offline one. A pack is first held against the
 * stored place, and once it is accepted the next place is derived from it.
 */
import type { RestoreManifestItem, RestorePackMetadata } from '@/services/recovery/formats';
import { PACK_SOURCES } from './chains';

/** A project of the copy, with the pack that is to be fetched next. */
export interface ProjectRow {
  ordinal: number;
  item_json: string;
  source_index: number;
  next_pack_id: string;
  next_to: number;
  baseline_sequence: number;
  epoch: string;
  dependency_hash: string;
  finished: number;
}

/** What an earlier pack of the chain decided for this one. */
export const AT_CHAIN_HEAD = { next_to: 0, baseline_sequence: 0, epoch: '' };

/**
 * At the head of a chain no sequence or epoch is known yet, so these two are compared only from
 * the second pack on.
 */
export function isNextPack(project: ProjectRow, { packId, source, toSequence, epoch }: RestorePackMetadata): boolean {
  return (
    project.finished === 0 &&
    project.next_pack_id === packId &&
    PACK_SOURCES[project.source_index] === source &&
    (project.next_to === 0 || project.next_to === toSequence) &&
    (project.epoch === '' || project.epoch === epoch)
  );
}

export function cursorAfter(
  project: ProjectRow,
  item: RestoreManifestItem,
  pack: RestorePackMetadata,
  baseline: number,
) {
  const { source_index } = project;
  // The oldest pack of a chain. The limits are reset, because the sequences and epoch of one chain
  // say nothing about the other.
  if (pack.previousPackId === null) {
    const next_pack_id = pack.source === 'native' ? item.offlineHead : '';
    return { ...AT_CHAIN_HEAD, source_index: source_index + 1, next_pack_id };
  }
  // Packs must join without a gap: after one that starts at sequence 41, the next has to end at
  // 40.
  return {
    source_index,
    next_pack_id: pack.previousPackId,
    next_to: pack.fromSequence - 1,
    baseline_sequence: baseline,
    epoch: pack.epoch,
  };
}
