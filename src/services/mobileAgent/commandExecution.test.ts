/*
 * Runs stored commands against a test store and checks three things: the result, what the inbox
 * holds afterwards, and which error comes out. The tests get their command through `receive`,
 * which saves it as a pulled page, reads it back and hands out a `run` bound to that row. Adapters
 * are given per run, so the same command can fail once and then be repeated.
 */
import type { MobileAgentCommandType } from '@/database/mobileAgentV1';
import { command, ME, openTestStore, page } from '@/database/mobileAgentV1/testing';
import type { PlainRecord } from '@/utils/plainData';
import { executeMobileAgentCommand, type MobileAgentCommandAdapters } from './commandExecution';

/**
 * The executor gets the command as the store returns it, not as it was built. Its id is 'a' in all
 * tests, which is where the key 'mobile_command:a' comes from.
 */
async function receive(commandType: MobileAgentCommandType, payload: PlainRecord, schemaVersion = 1) {
  const { store, db } = await openTestStore();
  await store.persistPulledPage(page({ commands: [command('a', { commandType, payload, schemaVersion })] }));
  const stored = (await store.getCommand('a'))!;
  return {
    store,
    db,
    run: (adapters: MobileAgentCommandAdapters = {}) => executeMobileAgentCommand(stored, store, adapters),
  };
}

const DOCUMENT = { documentId: 'd', signIntentId: 's' };

// The columns are the command type, the ids in its payload, the inbox row and the ids in the
// result. ' m ' comes out as 'm' because ids are trimmed; a task without message and thread ids
// gets 'task:wall' for both.
test.each<[MobileAgentCommandType, PlainRecord, PlainRecord, PlainRecord]>([
  [
    'present_message_v1',
    { messageId: ' m ', threadId: 't' },
    { kind: 'message', messageId: 'm', threadId: 't', taskId: null },
    { messageId: 'm', threadId: 't' },
  ],
  [
    'present_task_v1',
    { taskId: 'wall' },
    { kind: 'task', messageId: 'task:wall', threadId: 'task:wall', taskId: 'wall' },
    { taskId: 'wall', messageId: 'task:wall' },
  ],
  [
    'present_document_v1',
    { ...DOCUMENT, threadId: 't' },
    { kind: 'document', messageId: 'document:d', threadId: 't', taskId: null },
    { ...DOCUMENT, messageId: 'document:d' },
  ],
])('%s is in the inbox before it is shown, and once after a retry', async (commandType, ids, item, reported) => {
  const { store, run } = await receive(commandType, { ...ids, body: 'Text', title: ' ', senderLabel: 'Birou' });
  const words = { ...item, body: 'Text', title: null };
  const presentInboxItem = jest.fn().mockRejectedValueOnce(new Error('no tray')).mockResolvedValue({ shown: true });
  await expect(run({ presentInboxItem })).rejects.toThrow('no tray');
  // The row is there although presenting threw, so the inbox was written before the adapter was
  // called.
  expect(await store.listInbox(ME)).toMatchObject([{ ...words, senderLabel: 'Birou' }]);

  expect(await run({ presentInboxItem })).toEqual({ persisted: true, presented: true, shown: true, ...reported });
  expect(await store.listInbox(ME)).toHaveLength(1);
  expect(presentInboxItem).toHaveBeenLastCalledWith({
    ...words,
    documentId: ids.documentId ?? null,
    signIntentId: ids.signIntentId ?? null,
    expectedOwner: ME,
    commandId: 'a',
    idempotencyKey: 'mobile_command:a',
  });
});

// A wrong version or payload stays wrong on each attempt, so those are final; a missing adapter
// may be there next time. The document lacks its `signIntentId`, and the second task has a body
// that is blank once trimmed.
test.each<[string, boolean, Parameters<typeof receive>]>([
  ['unsupported_schema_version', false, ['present_task_v1', { taskId: 'wall', body: 'Text' }, 2]],
  ['invalid_payload', false, ['present_document_v1', { documentId: 'd', body: 'Text' }]],
  ['invalid_payload', false, ['present_task_v1', { taskId: 'wall', body: ' ' }]],
  ['adapter_unavailable', true, ['refresh_context_v1', {}]],
])('fails with %s (retryable: %s) and stores nothing', async (code, retryable, received) => {
  const { store, run } = await receive(...received);
  await expect(run()).rejects.toMatchObject({ name: 'MobileAgentCommandExecutionError', code, retryable });
  expect(await store.listInbox(ME)).toEqual([]);
});

test('a refresh asks for the sections that are texts', async () => {
  const { run } = await receive('refresh_context_v1', { sections: ['sites', 7, ''], reason: ' New site ' });
  // This adapter answers with the reason it was given, and the answer is spread into the result;
  // that is how the trimmed 'New site' can be seen there.
  const result = await run({ refreshContext: ({ reason }) => ({ reason }) });
  expect(result).toEqual({ refreshed: true, requestedSections: ['sites'], reason: 'New site' });
});

describe('a health snapshot', () => {
  function adaptersOfOwnerWhoStays(checks: number): MobileAgentCommandAdapters {
    // Counts how many calls of `assertCurrent` still pass. The executor makes three, so 0, 1 and 2
    // fail at a different one each, and 3 is the least that gets through.
    let left = checks;
    return {
      captureHealthSnapshotContext: () => ({
        expectedAuth: 'ion',
        assertCurrent() {
          if (left-- <= 0) throw new Error('owner changed');
        },
      }),
      collectHealthSnapshot: ({ expectedAuth }) => ({ capturedAt: 7, of: expectedAuth }),
    };
  }

  test('is answered only when the owner stayed to the end', async () => {
    const { run } = await receive('request_health_snapshot_v1', { fields: ['sync'] });
    for (const checks of [0, 1, 2]) await expect(run(adaptersOfOwnerWhoStays(checks))).rejects.toThrow('owner changed');
    // The collector's 7 replaces the executor's own time. The one pending command is the command
    // under test, which nothing here marks as done.
    expect(await run(adaptersOfOwnerWhoStays(3))).toMatchObject({
      capturedAt: 7,
      of: 'ion',
      requestedFields: ['sync'],
      localStore: { pendingCommands: 1 },
    });
  });

  test('that cannot read the store names a change of owner first', async () => {
    const { run, db } = await receive('request_health_snapshot_v1', {});
    // Without this table the health read fails. The single check passes before the read and the
    // next one throws before the failure is looked at; with no adapters there is no owner check,
    // so the store's failure is what comes out.
    await db.exec('DROP TABLE conversation_media_cache_v1');
    await expect(run(adaptersOfOwnerWhoStays(1))).rejects.toThrow('owner changed');
    await expect(run()).rejects.toMatchObject({ code: 'health_snapshot_local_scope_unavailable', retryable: true });
  });
});
