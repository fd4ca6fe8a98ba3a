import type { StoreContext } from './context';
import { wholeWithin } from './values';

/** What the backend made of a check-in or of a check-out that the native core decided. */
export interface DecisionEvidenceCandidate {
  operationId: string;
  kind: 'checkin' | 'checkout';
  serverEntryId: string | null;
  ts: number;
}

export async function listDecisionEvidenceCandidates(
  context: StoreContext,
  companyId: string,
  since: number,
  limit: number,
): Promise<DecisionEvidenceCandidate[]> {
  const company = context.requireCompanyId(companyId, 'offline_v2_decision_evidence_candidates');
  const from = Number.isFinite(since) ? since : 0;
  const database = await context.getDb();
  // A check-out claim stays a candidate however old it is: its entry may learn its server id at any later time.
  const rows = await database.all<DecisionEvidenceCandidate>(
    `SELECT * FROM (
      SELECT operation_id AS operationId, 'checkin' AS kind, server_entry_id AS serverEntryId, updated_at AS ts
        FROM time_entries_v2 WHERE company_id = ? AND operation_id IS NOT NULL AND updated_at > ?
      UNION ALL
      SELECT c.native_transition_id, 'checkout', e.server_entry_id, MAX(c.updated_at, ? + 1)
        FROM native_checkout_claims_v2 c
        LEFT JOIN time_entries_v2 e ON e.entry_id = c.entry_id AND e.company_id = c.company_id
        WHERE c.company_id = ? AND c.native_transition_id IS NOT NULL
      ORDER BY ts DESC LIMIT ?
    ) ORDER BY ts`,
    [company, from, from, company, wholeWithin(limit, 1, 500, 0)],
  );
  return rows
    .filter((row) => row.operationId && typeof row.ts === 'number')
    .map((row) => ({ ...row, serverEntryId: row.serverEntryId || null }));
}
