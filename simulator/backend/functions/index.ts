import type { BackendFunction } from '../define';
import * as absences from './absences';
import * as attendanceMobileIngest from './attendanceMobileIngest';
import * as attendancePresence from './attendancePresence';
import * as consent from './consent';
import * as dailyLogs from './dailyLogs';
import * as disputes from './disputes';
import * as materialRequests from './materialRequests';
import * as mobileConfig from './mobileConfig';
import * as mobileSessionBootstrap from './mobileSessionBootstrap';
import * as officialAttendanceChanges from './officialAttendanceChanges';
import * as projects from './projects';
import * as pushNotifications from './pushNotifications';
import * as secureTimeEntries from './secureTimeEntries';
import * as tasks from './tasks';
import * as timeEntries from './timeEntries';
import * as workerAnnouncements from './workerAnnouncements';
import * as workerDocuments from './workerDocuments';
import * as workers from './workers';

const namespaces: Record<string, Record<string, BackendFunction>> = {
  absences,
  attendanceMobileIngest,
  attendancePresence,
  consent,
  dailyLogs,
  disputes,
  materialRequests,
  mobileConfig,
  mobileSessionBootstrap,
  officialAttendanceChanges,
  projects,
  pushNotifications,
  secureTimeEntries,
  tasks,
  timeEntries,
  workerAnnouncements,
  workerDocuments,
  workers,
};

/** By the names that the client calls: "timeEntries:checkIn". */
export const functions: Readonly<Record<string, BackendFunction>> = Object.fromEntries(
  Object.entries(namespaces).flatMap(([namespace, members]) =>
    Object.entries(members).map(([name, member]) => [`${namespace}:${name}`, member]),
  ),
);
