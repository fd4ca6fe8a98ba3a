export { accountControls } from './accounts';
export { attendanceControls } from './attendance';
export { connectionControls } from './connection';
export { workerRequestControls } from './workerRequests';
