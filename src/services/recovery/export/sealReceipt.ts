import { agreeIn, demand, importHash, importObject, type RecoveryPackV1 } from '../formats';
import { SCOPE_MEMBERS } from '../scope';

/** The pack's id, when the native core says that it has sealed this very pack. */
export function sealedPackId(receipt: unknown, pack: RecoveryPackV1): string {
  demand(
    importObject(receipt) &&
      (receipt.state === 'sealed' || receipt.state === 'verified') &&
      importHash(receipt.packId) &&
      agreeIn(receipt, pack, [...SCOPE_MEMBERS, 'projectId', 'source', 'epoch', 'fromSequence', 'toSequence']),
    'recovery_seal_receipt_mismatch',
  );
  return receipt.packId;
}
