export { connectAttendanceCore } from './attendanceCore';
export { connectAttendanceMode } from './attendanceMode';
export { connectMobileAgent } from './mobileAgent';
export { connectOfflineDb } from './offlineDb';
export { connectOfflineSync } from './offlineSync';
export { connectSessionAuthority } from './sessionAuthority';
export { connectTimeTracking } from './timeTracking';
export { connectWorkerSession } from './workerSession';
