/*
 * Times the claiming of 25 waiting field actions in an outbox that also holds 50,000 delivered
 * ones, against an outbox without them. Each run moves the clock on by one lease, so that the rows
 * claimed before can be claimed again and all runs do the same work.
 */
import { MobileAgentV1Store } from '@/database/mobileAgentV1';
import { copyFirstRow, openFreshAgentDatabase } from '@/database/mobileAgentV1/testing/freshDatabase';
import { fieldAction, ME, NOW } from '@/database/mobileAgentV1/testing/samples';
import { compare, type Measure } from './compare';

const BATCH = 25;
const LEASE_MS = 60_000;

async function openOutboxWith(delivered: number) {
  const db = await openFreshAgentDatabase();
  const store = new MobileAgentV1Store({ getDb: async () => db });
  for (let index = 0; index < BATCH; index += 1) await store.enqueueFieldAction(fieldAction(`waiting ${index}`));
  if (delivered > 0) {
    // These values are SQL expressions over the copy's number n: the ids stay distinct, and each
    // copy is dated n milliseconds before NOW.
    const earlier = `${NOW} - n`;
    const copy = { operation_id: 'n', idempotency_key: 'n', state: "'done'", created_at: earlier, updated_at: earlier };
    await copyFirstRow(db, 'field_action_outbox_v1', delivered, copy);
  }
  let now: number = NOW;
  async function run() {
    // The last lease is over, so the same rows wait again.
    now += LEASE_MS;
    const claimed = await store.claimFieldActions({ scope: ME, owner: 'bench', now, leaseMs: LEASE_MS });
    if (claimed.length !== BATCH) throw new Error(`Claimed ${claimed.length} field actions`);
  }
  return { db, run };
}

export async function measureFieldActionClaim(): Promise<Measure[]> {
  const [large, small] = [await openOutboxWith(50_000), await openOutboxWith(0)];
  const times = await compare(large, small, 200);
  await Promise.all([large.db.close(), small.db.close()]);
  const name = 'Claiming 25 field actions among 50,000 delivered ones';
  return [{ name, referenceName: 'among none', ...times, unit: 'ms', goal: 1.5 }];
}
