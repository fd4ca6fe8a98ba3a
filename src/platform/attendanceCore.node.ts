import type { AttendanceCorePort } from './attendanceCore.types';

export type * from './attendanceCore.types';

export const attendanceCore: AttendanceCorePort = {
  module: () => null,
};
