import { setCaptureReceiptOperation } from '@/database/offlineV2/store/reviewSettlement';
import { pullOfficialAttendanceChanges } from '@/services/hours/officialAttendance';
import { capturedReceiptOperation } from '@/services/offlineSync/attendanceReceiptChecks';

/** What lets a synchronisation bring what the company holds as official, and what its people decided of doubtful visits. */
export function connectAttendanceRecords() {
  setCaptureReceiptOperation(capturedReceiptOperation);
  return { officialAttendanceMirror: { pullOfficialAttendanceChanges } };
}
