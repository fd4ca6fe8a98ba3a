/*
 * Holds two measures of the agent's work on the phone, each set against a reference in the same
 * run. The first wakes the agent when nothing waits, with a store full of delivered rows and with
 * an empty one, so that the ratio shows what the history costs. The second seals, opens and
 * removes 8 MiB in the vault and compares that with the bare cipher, hash and file calls.
 */
import { crypto } from '#platform/crypto';
import { files } from '#platform/files';
import { MobileAgentV1Store } from '@/database/mobileAgentV1';
import { copyFirstRow, openFreshAgentDatabase } from '@/database/mobileAgentV1/testing/freshDatabase';
import { fieldAction, ME, page, photo, reply } from '@/database/mobileAgentV1/testing/samples';
import { MobileAgentMediaOutbox } from '@/services/mobileAgent/media/outbox';
import { MobileAgentMediaVault } from '@/services/mobileAgent/media/vault';
import { MobileAgentV1Host } from '@/services/mobileAgent/runtime/host';
import { createMobileAgentRelease1Transport } from '@/services/mobileAgent/wire/controlPlane';
import { createMobileAgentRelease1WorkerReplyDrain } from '@/services/mobileAgent/wire/replyDelivery';
import { compare, type Measure } from './compare';

const SESSION = { ...ME, isCurrent: () => true, token: () => 'token' };

/**
 * The counts come to 5,000, the figure in the measure's name. ids are the columns in which each
 * copy gets a value of its own.
 */
const DELIVERED = [
  { table: 'field_action_outbox_v1', count: 2000, ids: ['operation_id', 'idempotency_key'] },
  { table: 'worker_reply_outbox_v1', count: 1000, ids: ['client_message_id'] },
  { table: 'media_manifest_outbox_v1', count: 2000, ids: ['media_id', 'client_message_id'] },
];

async function openAgent({ hasHistory }: { hasHistory: boolean }) {
  const db = await openFreshAgentDatabase();
  const store = new MobileAgentV1Store({ getDb: async () => db });
  if (hasHistory) {
    await store.enqueueFieldAction(fieldAction('first'));
    await store.enqueueWorkerReply(reply('first'));
    await store.enqueueMediaManifest(photo('first'));
    for (const { table, count, ids } of DELIVERED) {
      // Marked as done before copying, so the copies are done too and nothing waits. The first row
      // counts as one, hence count - 1 copies.
      await db.run(`UPDATE ${table} SET state = 'done'`);
      // Each id is an SQL expression: with n at 7 it gives copy7.
      await copyFirstRow(db, table, count - 1, Object.fromEntries(ids.map((id) => [id, "'copy' || n"])));
    }
  }
  // The backend answers at once: none of its time hides the phone's.
  const answer = async () => page();
  const wire = { query: answer, mutation: answer, action: answer };
  const transport = createMobileAgentRelease1Transport(wire);
  const workerReplyDrain = createMobileAgentRelease1WorkerReplyDrain(wire);
  const host = new MobileAgentV1Host({ transport, workerReplyDrain, getSession: () => SESSION }, store);
  const media = new MobileAgentMediaOutbox({ store, beforeUpload: async () => true });
  return {
    db,
    async run() {
      const woken = await host.handleWake();
      // A wake that failed early would look fast, so it stops the measure.
      if (woken.status !== 'completed' || woken.details.pull.status !== 'ok') throw new Error('A wake failed');
      await media.drain(SESSION);
    },
  };
}

export async function measureIdleWake(): Promise<Measure[]> {
  const [full, empty] = [await openAgent({ hasHistory: true }), await openAgent({ hasHistory: false })];
  const times = await compare(full, empty, 200);
  await Promise.all([full.db.close(), empty.db.close()]);
  const name = 'A wake of the agent with nothing to do, among 5,000 delivered rows';
  return [{ name, referenceName: 'on an empty store', ...times, unit: 'ms', goal: 1.5 }];
}

export async function measureSealing(): Promise<Measure[]> {
  const bytes = new Uint8Array(8 * 1024 * 1024).fill(7);
  const identity = { mediaId: 'photo', companyId: 'firm', workerId: 'ion', mimeType: 'image/jpeg' };
  const vault = new MobileAgentMediaVault();
  const inVault = async () => {
    const sealed = await vault.sealBytes({ ...identity, bytes });
    await vault.open({ ...identity, ...sealed });
    await vault.remove(sealed.encryptedFileUri);
  };
  const bare = async () => {
    const uri = `${files.documentsDirectory()}bare`;
    // A fresh key and a fresh nonce in each round, as AES-GCM must not meet the same pair twice.
    const parameters = { key: crypto.randomBytes(32), nonce: crypto.randomBytes(12) };
    const written = await crypto.encryptAesGcm(bytes, parameters);
    await files.writeBytes(uri, written);
    const read = await files.readBytes(uri);
    // The decryption is awaited while the list is built, so it precedes the four hashes: plain
    // bytes, written, read back and decrypted.
    for (const hashed of [bytes, written, read, await crypto.decryptAesGcm(read, parameters)]) {
      await crypto.sha256(hashed);
    }
    await files.remove(uri);
  };
  const times = await compare({ run: inVault }, { run: bare }, 10);
  const name = 'Sealing and opening 8 MiB';
  return [{ name, referenceName: 'cipher, hashes and file, bare', ...times, unit: 'ms', goal: 1.5 }];
}
