/*
 * Hands the synchronisation the functions it needs for attendance, so that this module is where
 * the database, the receipt checks and the official records meet. It runs no synchronisation
 * itself; it only registers.
 */
import {
  commitAttendanceReviewRecoveryPage,
  readAttendanceReviewRecoveryPage,
} from '../database/offlineV2/attendanceReviewRecovery';
import { setCaptureReceiptOperation } from '../database/offlineV2/store/reviewSettlement';
import { capturedReceiptOperation, checkedRestoreReceipts } from './attendanceReceiptChecks';
import { officialAttendanceSessionHash, pullOfficialAttendanceChanges } from './officialAttendance';
import { registerOfflineSyncPartners } from './offlineSyncService';

/** Lets a synchronisation bring what the company holds as official, and what its people decided of doubtful visits. */
export function connectAttendanceRecords(): void {
  // The same receipt function goes to the review settlement here and to the recovery partner
  // below, so both work by one rule.
  setCaptureReceiptOperation(capturedReceiptOperation);
  registerOfflineSyncPartners({
    officialAttendanceMirror: { officialAttendanceSessionHash, pullOfficialAttendanceChanges },
    attendanceReviewRecovery: {
      readAttendanceReviewRecoveryPage,
      commitAttendanceReviewRecoveryPage,
      capturedReceiptOperation,
      checkedRestoreReceipts,
    },
  });
}
