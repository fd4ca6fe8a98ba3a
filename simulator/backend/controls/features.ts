export { accountControls } from './accounts';
export { attendanceControls } from './attendance';
export { attendanceRuleControls } from './attendanceRules';
export { connectionControls } from './connection';
export { evidenceControls } from './evidence';
export { mobileAgentControls } from './mobileAgent';
export { payrollControls } from './payroll';
export { workerRequestControls } from './workerRequests';
