import { requireOptionalNativeModule } from 'expo';
import type { AttendanceCoreNativeModule, AttendanceCorePort } from './attendanceCore.types';

export type * from './attendanceCore.types';

export const attendanceCore: AttendanceCorePort = {
  module: () => requireOptionalNativeModule<AttendanceCoreNativeModule>('AttendanceCoreModule'),
};
