export {
  bindOfficialAttendanceAuthority,
  type OfficialAttendanceCheckpoint,
  readOfficialAttendanceCheckpoint,
} from './checkpoint';
export {
  listOfficialAttendanceMirror,
  type OfficialAttendanceCursor,
  type OfficialAttendanceListing,
  type OfficialAttendanceRequest,
  type OfficialAttendanceRow,
} from './listing';
export type { OfficialAttendancePage, OfficialAttendanceScope, OfficialTimeEntry } from './page';
export { commitOfficialAttendancePage } from './pageCommit';
export { OFFICIAL_ATTENDANCE_DISPLAY_SCHEMA } from './schema';
