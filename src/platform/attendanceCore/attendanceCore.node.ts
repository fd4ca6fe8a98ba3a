import { ownPhone, phoneLink } from '../node/phoneLink';
import { remoteAttendanceCore } from '../simulated/attendanceCore';
import type { AttendanceCorePort } from './attendanceCore.types';

export type * from './attendanceCore.types';

const remote = remoteAttendanceCore(phoneLink);

export const attendanceCore: AttendanceCorePort = {
  module() {
    const phone = ownPhone();
    return phone ? phone.attendanceCore() : remote.module();
  },
};
