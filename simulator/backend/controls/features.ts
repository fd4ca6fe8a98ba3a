export { accountControls } from './accounts';
export { attendanceControls } from './attendance';
export { connectionControls } from './connection';
export { payrollControls } from './payroll';
export { mobileAgentControls } from './mobileAgent';
export { workerRequestControls } from './workerRequests';
