import type { Document, Reader } from '../store';
import { projectsOf } from './access';

/** What the phone may know of the sites, with how far the list can be trusted to be complete. */
export function projectInventory(db: Reader, worker: Document<'workers'>, limit: number) {
  const projects = projectsOf(db, worker);
  const rows = projects.slice(0, limit);
  const hasMore = projects.length > rows.length;
  const ofCompany = worker.role === 'manager';
  const assignedKind = rows.length > 0 ? 'assigned_scope' : 'strict_empty_scope';
  const companyKind = hasMore ? 'capped_company_fallback' : 'full_company_inventory';
  return {
    rows,
    source: ofCompany ? 'capped_company_fallback' : 'assigned',
    inventoryKind: ofCompany ? companyKind : assignedKind,
    hasMore,
    authoritative: true,
    authoritativeForScope: true,
    authoritativeForPrune: !hasMore,
  };
}
