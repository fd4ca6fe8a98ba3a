import { isRecord, recordsOf, trimmedOrNull } from '@/utils/plainData';

/** The projects for which a worker may record attendance by hand, without a position. */
export interface ManualAttendanceScope {
  companyId: string;
  workerId: string;
  sessionGeneration: number;
  source: 'authenticated_worker_snapshot';
  /** "assigned": the worker's own projects; "company": all of the company's, where it assigns none. */
  kind: 'assigned' | 'company';
  projectIds: string[];
  /** Epoch milliseconds; without it the scope does not end. */
  validUntil?: number;
}

const KINDS: readonly { kind: ManualAttendanceScope['kind']; source: string; inventoryKinds: unknown[] }[] = [
  { kind: 'assigned', source: 'assigned', inventoryKinds: ['assigned_scope', 'strict_empty_scope'] },
  {
    kind: 'company',
    source: 'capped_company_fallback',
    inventoryKinds: ['capped_company_fallback', 'full_company_inventory'],
  },
];

/** Only an answer of the server to this very worker says where he may work; an empty list says "nowhere". */
export function getPontajAssignedProjectScope(
  bootstrap: unknown,
  owner: { companyId?: string | null; workerId?: string | null },
  sessionGeneration: number | null | undefined,
): ManualAttendanceScope | null {
  const companyId = trimmedOrNull(owner.companyId);
  const workerId = trimmedOrNull(owner.workerId);
  if (!companyId || !workerId || !isRecord(bootstrap) || bootstrap.status !== 'ok') return null;

  const { worker, session, projects } = bootstrap;
  const isOwners = (record: unknown, idField: string) =>
    isRecord(record) && record.companyId === companyId && record[idField] === workerId;
  if (!isOwners(worker, '_id') || !isOwners(session, 'workerId')) return null;
  if (!isRecord(projects) || !Array.isArray(projects.rows)) return null;

  const { source, inventoryKind } = projects;
  const inventory = KINDS.find((one) => one.source === source && one.inventoryKinds.includes(inventoryKind));
  if (!inventory || !Number.isFinite(sessionGeneration) || !(sessionGeneration! > 0)) return null;
  return {
    companyId,
    workerId,
    source: 'authenticated_worker_snapshot',
    kind: inventory.kind,
    sessionGeneration: sessionGeneration!,
    projectIds: recordsOf(projects.rows)
      .filter((project) => project.companyId === companyId)
      .flatMap((project) => trimmedOrNull(project._id) ?? []),
  };
}
