export { mergeOfficialAttendanceDisplayRows } from './displayRows';
export { createOfficialAttendanceMirror, type OfficialMirrorScope } from './mirror';
export { type OfficialAttendancePull, pullOfficialAttendanceChanges } from './pull';
