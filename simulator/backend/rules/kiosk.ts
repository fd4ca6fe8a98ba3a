import type { AttendanceOperation } from '../schema';
import type { Document, Reader } from '../store';

declare module '../schema' {
  interface Tables {
    /** By which a worker is known at a kiosk. The PIN is kept as it is, since the roster carries it. */
    kioskCredentials: OfWorker & { pin?: string; nfcCardUid?: string };
  }
}

type Worker = Document<'workers'>;

const KIOSK_ROLES: readonly string[] = ['admin', 'manager'];

export function mayKeepKiosk(db: Reader, keeper: Worker, projectId: string | undefined): boolean {
  return KIOSK_ROLES.includes(keeper.role) && db.get('projects', projectId)?.companyId === keeper.companyId;
}

/** The active workers who are assigned to the site, by name. */
export function rosterOf(db: Reader, projectId: string | undefined): Worker[] {
  const assigned = new Set(db.all('assignments', (one) => one.projectId === projectId).map((one) => one.workerId));
  return db.all('workers', (one) => one.isActive && assigned.has(one._id)).sort((a, b) => a.name.localeCompare(b.name));
}

export function credentialsOf(db: Reader, workerId: string): Document<'kioskCredentials'> | null {
  return db.first('kioskCredentials', (one) => one.workerId === workerId);
}

/** The worker whose operation this is; null when the sender may not speak for that worker. */
export function workerSpokenFor(db: Reader, sender: Worker, operation: AttendanceOperation): Worker | null {
  const { companyId, workerId, projectId } = operation;
  if (companyId !== sender.companyId) return null;
  if (workerId === sender._id) return sender;
  if (!mayKeepKiosk(db, sender, projectId)) return null;
  const isListed = rosterOf(db, projectId).some(({ _id }) => _id === workerId);
  return isListed || hasComeByKiosk(db, operation) ? db.get('workers', workerId) : null;
}

/** Whoever has come by the kiosk leaves by it, also when he is no longer on the roster. */
function hasComeByKiosk(db: Reader, { companyId, workerId, mobileSessionId }: AttendanceOperation): boolean {
  const isThisVisit = (told: Document<'toldVisits'>) =>
    told.companyId === companyId &&
    told.workerId === workerId &&
    told.witness === 'kiosk' &&
    told.mobileSessionId === mobileSessionId;
  return Boolean(mobileSessionId) && db.first('toldVisits', isThisVisit) !== null;
}
