/*
 * Names the parts that make up one core, so that a function can accept the whole set and take out
 * what it needs, as buildProjection and the member builders do. It holds types only.
 */
import type { Attendance } from './attendance';
import type { BackgroundSync } from './backgroundSync';
import type { HeldConfiguration } from './configuration';
import type { Continuations } from './continuations';
import type { Evidence } from './evidence';
import type { Journal } from './journal';
import type { Lookout } from './lookout';
import type { ManualCommands } from './manualCommands';
import type { AttendanceOutbox } from './outbox';
import type { Reconciliation } from './reconciliation';
import type { Recovery } from './recovery';
import type { Sensing } from './sensing';
import type { Surroundings } from './surroundings';
import type { TrustedTime } from './trustedTime';

/**
 * Every part is required, so whoever passes a core on must have all of them built by then.
 */
export interface CoreParts {
  surroundings: Surroundings;
  journal: Journal;
  time: TrustedTime;
  configuration: HeldConfiguration;
  outbox: AttendanceOutbox;
  attendance: Attendance;
  sensing: Sensing;
  evidence: Evidence;
  lookout: Lookout;
  commands: ManualCommands;
  reconciliation: Reconciliation;
  continuations: Continuations;
  backgroundSync: BackgroundSync;
  recovery: Recovery;
}
