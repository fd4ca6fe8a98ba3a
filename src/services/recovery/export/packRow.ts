import { type ReviewResolutionV1, resolutionForCopy } from '@/database/offlineV2/reviewRules';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { capturedReceiptOperation } from '@/services/offlineSync/attendanceReceiptChecks';
import { attempt } from '@/utils/attempt';
import { importObject, isAbsent, parsedOrNothing, type RecoveryRow } from '../formats';

/** A row's record text as it travels in a pack: the place of a photo stays on the phone. */
export function toPackRow(recordJson: string): RecoveryRow {
  const row = withCopiedResolution(JSON.parse(recordJson) as RecoveryRow);
  const payload = parsedOrNothing(row.payload_json);
  if (!importObject(payload) || isAbsent(payload.manual_photo_uri)) return row;
  // The server knows the operation by the hash of the whole payload, which nobody could work out from what is left.
  const owner = { companyId: String(row.company_id), workerId: String(row.worker_id) };
  const sentHash = attempt(() => capturedReceiptOperation(row as StoredRow, owner).payloadHash);
  return {
    ...row,
    payload_json: JSON.stringify({ ...payload, manual_photo_uri: null }),
    payload_hash: row.payload_hash ?? sentHash ?? null,
  };
}

function withCopiedResolution(row: RecoveryRow): RecoveryRow {
  const resolution = parsedOrNothing(row.review_resolution_json);
  if (!importObject(resolution)) return row;
  const copied = attempt(() => resolutionForCopy(resolution as unknown as ReviewResolutionV1));
  return copied ? { ...row, review_resolution_json: JSON.stringify(copied) } : row;
}
