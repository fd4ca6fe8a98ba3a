export { accountControls } from './accounts';
export { attendanceControls } from './attendance';
export { attendanceRuleControls } from './attendanceRules';
export { connectionControls } from './connection';
export { mobileAgentControls } from './mobileAgent';
export { payrollControls } from './payroll';
export { evidenceControls } from './evidence';
export { workerRequestControls } from './workerRequests';
