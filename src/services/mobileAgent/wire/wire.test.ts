/*
 * Tests the wire, the transport and the reply drain from outside, with a backend that gives one
 * fixed answer to whatever is called. The answers go through the real readers, so the tests show
 * which of them are taken, which are refused, and under which code. Only the test of time limits
 * uses the production wire, with the convex client and the clock spied upon; those spies are taken
 * back after each test.
 */
import { phone } from '@simulator/testing/phone';
import { clock } from '#platform/clock';
import type { MobileAgentReceipt, TaskWorkerEvent, WorkerReply } from '@/database/mobileAgentV1';
import { convex } from '@/services/foundation/convex';
import { SESSION, sessionOf } from '../testing';
import { createMobileAgentRelease1Transport } from './controlPlane';
import { createMobileAgentRelease1WorkerReplyDrain } from './replyDelivery';
import { productionWire } from './wire';

/**
 * One mock stands for query, mutation and action alike, so its list of calls shows everything that
 * was sent. An Error given as the answer is thrown instead of returned.
 */
function answering(answer: unknown) {
  const call = jest.fn(async (_name: string, _args: object) => {
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const wire = { query: call, mutation: call, action: call };
  return {
    call,
    transport: createMobileAgentRelease1Transport(wire),
    drain: createMobileAgentRelease1WorkerReplyDrain(wire),
  };
}

afterEach(() => jest.restoreAllMocks());

test('no call waits for ever', async () => {
  // This promise never settles, so only the wire's own time limit can end the second call.
  const mutation = jest.spyOn(convex, 'mutation').mockReturnValue(new Promise(() => undefined));
  phone.network.disconnect();
  // Offline is noticed before the client is handed the call, hence no mutation at all.
  await expect(productionWire.mutation('a:b', {})).rejects.toThrow('mobile_agent_offline');
  expect(mutation).not.toHaveBeenCalled();
  phone.network.connect();
  // The clock's function is kept before it is spied upon; otherwise the mock would call itself
  // without end. Only the 30 second limit is shortened to 0, other waits keep their length.
  const { setTimeout } = clock;
  jest.spyOn(clock, 'setTimeout').mockImplementation((run, ms) => setTimeout(run, ms === 30_000 ? 0 : ms));
  await expect(productionWire.mutation('a:b', {})).rejects.toThrow('mobile_agent_call_timeout');
});

describe('a pulled page', () => {
  // The two cursors differ, '7' for commands and '3' for subjects, so mixing them up would show.
  const request = {
    session: SESSION,
    protocolVersion: 2,
    supportedCommandTypes: ['a'],
    fieldSubjectProtocolVersion: 1,
    cursor: '7',
    subjectCursor: '3',
    limit: 50,
  };
  const negotiation = { status: 'ready', supportedCommandTypes: [], blockedCommand: null };
  // A valid empty page with the given members replaced, so each case below differs from a good
  // answer only in what it names.
  const pull = (changes: object) =>
    answering({ protocolVersion: 2, commands: [], cancellations: [], negotiation, ...changes }).transport.pullCommands(
      request,
    );
  // The base snapshot is valid and has no projectId; the changes are laid over the snapshot
  // itself, not over its subject.
  const withSnapshot = (changes: object) => {
    const snapshot = {
      subject: { subjectType: 'task', subjectId: 't' },
      serverRevision: 0,
      payload: {},
      deletedAt: null,
    };
    return {
      subjectSync: { protocolVersion: 1, hasMore: false, nextCursor: null, snapshots: [{ ...snapshot, ...changes }] },
    };
  };

  test('belongs to the session that pulled it, whatever it says', async () => {
    // Each member tries one rule: _id serves as the command id, the type is trimmed, the foreign
    // worker and schema version 9 are ignored, and a list as payload becomes an empty record.
    const command = { _id: 'c', commandType: ' present_task_v1 ', workerId: 'other', schemaVersion: 9, payload: [] };
    expect(await pull({ commands: [command], ...withSnapshot({}) })).toMatchObject({
      runtimeEnabled: true,
      commands: [
        {
          commandId: 'c',
          commandType: 'present_task_v1',
          workerId: 'ion',
          schemaVersion: 1,
          payload: {},
          maxAttempts: 10,
        },
      ],
      subjectSync: { fromCursor: '3', snapshots: [{ subject: { projectId: null } }] },
    });
  });

  // The answer has no version, no lists and no cursors, yet it is not refused; '7' and '3' come
  // from the request.
  test('that only says "off" keeps both cursors', async () => {
    expect(await answering({ enabled: false }).transport.pullCommands(request)).toMatchObject({
      runtimeEnabled: false,
      nextCursor: '7',
      subjectSync: { nextCursor: '3' },
    });
  });

  // The expected code shows how far reading got: a null command fails at its type, a cancellation
  // without a time at cancelled_at, and one with time 1 at its reason. An undefined blockedCommand
  // or deletedAt is refused because only null means "none".
  test.each([
    [{ protocolVersion: 1 }, 'pull_response_invalid'],
    [{ negotiation: { ...negotiation, blockedCommand: undefined } }, 'pull_negotiation_invalid'],
    [{ negotiation: { ...negotiation, status: 'unsupported_command' } }, 'pull_negotiation_invalid'],
    [{ commands: [{ commandId: 'c', commandType: 'wipe' }] }, 'unsupported_command:wipe'],
    [{ commands: [null] }, 'command_type_invalid'],
    [{ cancellations: [{}] }, 'cancelled_at_invalid'],
    [{ cancellations: [{ cancelledAt: 1 }] }, 'cancellation_reason_invalid'],
    [{ subjectSync: null }, 'field_subject_sync_invalid'],
    [withSnapshot({ deletedAt: undefined }), 'field_subject_deleted_at_invalid'],
    [withSnapshot({ serverRevision: 1.5 }), 'field_subject_revision_invalid'],
  ])('with %j is refused whole', (changes, code) => expect(pull(changes)).rejects.toThrow(`mobile_agent_${code}`));
});

describe('an answer to three receipts', () => {
  const receipts = [...'abc'].map((id) => ({ receiptId: id, commandId: id, payload: {} }) as MobileAgentReceipt);
  const send = (answer: unknown) => answering(answer).transport.sendCommandReceipts({ session: SESSION, receipts });

  test('says which to give up and which to send again', async () => {
    // One deduplicated and two rejected make up the three receipts sent. The named reason is
    // final, whereas a rejection without a reason gets a general code and may be sent again; 'c'
    // was not named and so counts as accepted.
    expect(
      await send({ deduplicated: 1, rejected: [{ receiptId: 'a', reason: 'Device_Mismatch' }, { receiptId: 'b' }] }),
    ).toMatchObject({
      acceptedReceiptIds: ['c'],
      rejected: [
        { receiptId: 'a', retryable: false },
        { receiptId: 'b', code: 'receipt_rejected', retryable: true },
      ],
    });
  });

  // The sums and names have to fit the three receipts: 3 + 1 makes four, 2 + 1 fits but does not
  // say whose rejection it is, and 1 + 2 fits but names 'a' twice.
  test.each([
    [null],
    [{ accepted: 3, rejected: [{ receiptId: 'a' }] }],
    [{ accepted: 2, rejected: [{ reason: 'whose?' }] }],
    [{ accepted: 1, rejected: [{ receiptId: 'a' }, { receiptId: 'a' }] }],
  ])('%j accounts for none', (answer) =>
    expect(send(answer)).rejects.toThrow('mobile_agent_command_receipt_ack_mismatch'),
  );
});

test('of a task event only the named details leave the phone', async () => {
  const { transport, call } = answering({ accepted: 1 });
  // The broken workMinutes and the unlisted taskBaseRevision must both be missing from the
  // expected details.
  const payload = { note: 'n', actualHours: 2.5, workMinutes: 12.5, taskBaseRevision: 3 };
  const event = { eventId: 'e', taskId: 't', eventType: 'completed', payload } as unknown as TaskWorkerEvent;
  await transport.sendTaskEvents({ session: SESSION, events: [event] });
  // The second argument of the first call holds what was sent. The details are compared whole, so
  // an extra member would fail the test.
  expect(call.mock.calls[0]![1]).toHaveProperty('events.0.details', {
    taskId: 't',
    eventType: 'completed',
    note: 'n',
    actualHours: 2.5,
  });
});

// No actions are sent, so what is refused here is the form of the answer itself. An acceptedAt of
// 0 is not a valid instant.
test.each([
  [{}, 'field_action_receipt_response_invalid'],
  [{ receipts: [{ status: 'pending' }] }, 'field_action_receipt_status_invalid'],
  [{ receipts: [{ status: 'accepted', acceptedAt: 0 }] }, 'field_action_receipt_timestamp_invalid'],
])('%j is no answer to field actions', (answer, code) =>
  expect(answering(answer).transport.sendFieldActions({ session: SESSION, actions: [] })).rejects.toThrow(code),
);

describe('a reply', () => {
  const office = { clientMessageId: 'r', threadId: 'thread', body: 'Da', context: {} };
  const team = {
    ...office,
    threadId: 'team:a',
    context: { channel: 'team_v1', teamId: 'a', expectedMembershipRevision: 'a'.repeat(64) },
  };
  const ofTeam = { messageId: 'm', clientMessageId: 'r', teamId: 'a', status: 'accepted' };

  test('to a team goes there, also after one that failed', async () => {
    const { drain, call } = answering(ofTeam);
    // The first reply has a team thread but no binding. It is still treated as a team reply, fails
    // before the call, and does not hold up the one behind it; the single recorded call proves
    // both.
    const replies = [{ ...team, clientMessageId: 'unbound', context: {} }, team] as WorkerReply[];
    expect(await drain({ session: SESSION, replies })).toMatchObject({
      acceptedClientMessageIds: ['r'],
      rejected: [{ clientMessageId: 'unbound', code: 'team_reply_binding_invalid', retryable: false }],
    });
    expect(call.mock.calls.map(([name]) => name)).toEqual(['teamConversations:sendMessageForSession']);
  });

  test('is not sent once its worker has left, and loses no try', async () => {
    const { drain, call } = answering(ofTeam);
    const replies = [team, office] as WorkerReply[];
    // A session that no longer yields a token. Both ways of sending, team and office, have to stop
    // before the wire.
    const session = Object.assign(sessionOf(SESSION), { token: () => null });
    const { rejected } = await drain({ session, replies });
    expect(rejected).toMatchObject(Array(2).fill({ isUnheard: true, retryable: true }));
    expect(call).not.toHaveBeenCalled();
  });

  // The first two answers are malformed, not refusals, so they count as transport failures. A
  // disabled runtime has its own code but is retried. In the last text two codes stand side by
  // side, and thread_not_found is the one to be reported as final.
  test.each([
    [team, { ...ofTeam, clientMessageId: 'other' }, 'worker_reply_transport_failure', true],
    [office, {}, 'worker_reply_transport_failure', true],
    [office, new Error('mobile_agent_runtime_disabled'), 'mobile_agent_runtime_disabled', true],
    [office, new Error('message_body_too_long, thread_not_found'), 'thread_not_found', false],
  ])('%#: is tried again unless it was refused', async (reply, answer, code, retryable) => {
    const { rejected } = await answering(answer).drain({ session: SESSION, replies: [reply as WorkerReply] });
    expect(rejected).toMatchObject([{ code, retryable }]);
  });
});
