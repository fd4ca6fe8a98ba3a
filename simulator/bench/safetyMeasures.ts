/*
 * Times a drain of the safety incident outbox when nothing is due, among 10,000 accepted incidents
 * against an empty table. passesAmong builds each side: a ledger with the accepted rows, and over
 * it a runtime that has no open session, a detector that does nothing and a sender that refuses.
 * What it returns is the drain to be timed and the close of its ledger.
 */
import { SafetyIncidentOutboxRepository } from '@/database/offlineV2';
import { openFreshLedger } from '@/database/offlineV2/testing/freshLedger';
import { SafetyIncidentRuntime } from '@/services/safety/incidents/runtime';
import { compare, type Measure } from './compare';
import { OWNER } from './ledger';

const WORKER = { ...OWNER, sessionGeneration: 1, isCurrent: () => true, token: () => 'token' };

async function passesAmong(accepted: number) {
  const ledger = await openFreshLedger();
  // The recursion runs to 10,000 in either case and the outer condition keeps the first of them,
  // so 0 leaves the table empty and a larger number than 10,000 adds nothing.
  await ledger.run(
    `INSERT INTO safety_incident_outbox_v1 (outbox_id, operation_kind, operation_id, idempotency_key, local_alert_id,
        company_id, worker_id, occurred_at, payload_json, payload_hash, state, created_at, updated_at)
      WITH RECURSIVE fall (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM fall WHERE n < 10000)
      SELECT n, 'report', n, n, n, ?, ?, n, '{}', '', 'accepted', n, n FROM fall WHERE n <= ?`,
    [OWNER.companyId, OWNER.workerId, accepted],
  );
  const runtime = new SafetyIncidentRuntime({
    getOutbox: async () => new SafetyIncidentOutboxRepository(ledger),
    getOpenSession: async () => null,
    detector: { startMonitoring: async () => undefined, stopMonitoring: () => undefined },
    // Accepted incidents give no reason to send, so a report is refused here instead of being
    // answered as if it had arrived.
    sendReport: () => Promise.reject(new Error('Nothing is due')),
  });
  // Done once before the comparison, so that its work is not part of the timed drain.
  await runtime.reconcile(WORKER, false);
  return { run: () => runtime.drain(WORKER), close: () => ledger.close() };
}

export async function measureIdleSafetyPass(): Promise<Measure[]> {
  const [large, empty] = [await passesAmong(10_000), await passesAmong(0)];
  const times = await compare(large, empty, 300);
  await Promise.all([large.close(), empty.close()]);
  const name = 'A safety pass with nothing due among 10,000 accepted incidents';
  return [{ name, referenceName: 'in an empty table', ...times, unit: 'ms', goal: 1.5 }];
}
