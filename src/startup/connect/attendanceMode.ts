/*
 * Gives the attendance mode service its offline sync partner through a function.
 */
import { registerPontajModePartners } from '@/services/attendanceMode/pontajModeService/partners';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';

export function connectAttendanceMode(): void {
  registerPontajModePartners(() => ({ offlineSyncService }));
}
