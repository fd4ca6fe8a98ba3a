import { remoteAttendanceCore } from '../simulated/attendanceCore';
import { phoneLink } from '../web/phoneLink';

export type * from './attendanceCore.types';

export const attendanceCore = remoteAttendanceCore(phoneLink);
