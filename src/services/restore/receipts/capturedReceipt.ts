import type { StoredRow } from '@/database/offlineV2/store/rows';
import { capturedReceiptOperation, checkedRestoreReceipts } from '@/services/offlineSync/attendanceReceiptChecks';
import type { AttendanceReceiptOperation } from '@/services/offlineSync/receiptWire';
import type { RestoreScope } from '@/services/recovery/formats';

export const OPERATION_IDENTITY = 'recovery_restore_operation_identity';

/** Null for a row that does not say which operation it was. */
export function findCapturedOperation(row: StoredRow, scope: RestoreScope): AttendanceReceiptOperation | null {
  try {
    return capturedReceiptOperation(row, scope);
  } catch (error) {
    const isUnusable = error instanceof SyntaxError || (error as Error).message === OPERATION_IDENTITY;
    if (isUnusable) return null;
    throw error;
  }
}

/** Stored evidence is judged again as if it had just arrived. */
export function storedEvidence(operation: AttendanceReceiptOperation, evidenceJson: string) {
  return checkedRestoreReceipts([operation], { results: [JSON.parse(evidenceJson)] })[0]!;
}
