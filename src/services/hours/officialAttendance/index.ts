export { mergeOfficialAttendanceDisplayRows } from './displayRows';
export { createOfficialAttendanceMirror, type OfficialMirrorScope, readMirrorPage } from './mirror';
export { type OfficialAttendancePull, pullOfficialAttendanceChanges } from './pull';
