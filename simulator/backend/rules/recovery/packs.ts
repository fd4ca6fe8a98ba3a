/*
 * Stores recovery packs as chains, one for each installation, site, source and epoch. storePack
 * checks the text, then the owner, then the place in the chain, and moves the stream's head;
 * chainOf walks back from a head through previousPackId.
 */
import { type RecoveryPackV1, type RestorePackMetadata, validateRecoveryPack } from '@/services/recovery/formats';
import { isRecord, refusal } from '../../define';
import type { Reader, Writer } from '../../store';
import { fingerprintOf } from '../fingerprint';
import { hashOf } from '../sessions';
import { type Install, KEY_VERSION, refuseUnless } from './grants';

/**
 * Counted in UTF-8 bytes, not characters; a text of exactly this size still passes.
 */
const LARGEST_PACK = 716_800;

function checkedPack(db: Reader, text: string): RecoveryPackV1 {
  try {
    const pack: unknown = JSON.parse(text);
    // A previous pack that is not known gives the validation null, the same as for a first pack.
    const previous =
      isRecord(pack) && pack.previousPackId ? db.get('recoveryPacks', String(pack.previousPackId)) : null;
    return validateRecoveryPack(pack, previous?.metadata.baselineCompleteSequence ?? null);
  } catch (error) {
    // Whatever message the validation throws becomes the refusal code.
    const code = error instanceof SyntaxError ? 'recovery_pack_unreadable' : (error as Error).message;
    throw refusal(code, code);
  }
}

/** Keeps the exact text of a pack that continues its chain. A repeat changes nothing. */
export function storePack(db: Writer, install: Install, packId: string, text: string): void {
  refuseUnless(hashOf(text) === packId, 'recovery_pack_id_mismatch');
  const byteLength = Buffer.byteLength(text);
  refuseUnless(byteLength <= LARGEST_PACK, 'recovery_pack_too_large');
  // The repeat must be caught before the chain is checked, because the head has moved on and the
  // same pack would now be out of order.
  if (db.get('recoveryPacks', packId)?.installId === install._id) return;

  const { companyId, workerId, _id: installId } = install;
  const pack = checkedPack(db, text);
  const isOwn = pack.companyId === companyId && pack.workerId === workerId && pack.installKeyId === install.keyId;
  refuseUnless(isOwn, 'recovery_pack_scope');
  const { projectId, source, epoch, fromSequence, toSequence, previousPackId, baselineCompleteSequence } = pack;
  const streamId = JSON.stringify([installId, projectId, source, epoch]);
  const head = db.get('recoveryPacks', db.get('recoveryStreams', streamId)?.headPackId)?.metadata;
  // A first pack names no previous one and starts at 1. After a head that ends at 40, the next
  // must name that head and start at 41, so there are no gaps or overlaps.
  const continues = previousPackId === (head?.packId ?? null) && fromSequence === (head?.toSequence ?? 0) + 1;
  refuseUnless(continues, 'recovery_pack_out_of_order');

  const metadata = {
    ...{ projectId, source, epoch, packId },
    ...{ objectSha256: fingerprintOf([KEY_VERSION, packId]), byteLength, keyVersion: KEY_VERSION },
    ...{ fromSequence, toSequence, previousPackId, baselineCompleteSequence },
  };
  db.insert('recoveryPacks', { companyId, workerId, installId, metadata, text }, packId);
  db.insert('recoveryStreams', { headPackId: packId }, streamId);
}

/** From the head back to the first pack. */
export function chainOf(db: Reader, headPackId: string): RestorePackMetadata[] {
  // Newest first: packs 1–10, 11–25 and 26–40 come out in reverse. An unknown head gives an empty
  // list.
  const chain: RestorePackMetadata[] = [];
  for (
    let pack = db.get('recoveryPacks', headPackId);
    pack;
    pack = db.get('recoveryPacks', pack.metadata.previousPackId)
  ) {
    chain.push(pack.metadata);
  }
  return chain;
}
