/*
 * Carries the transport's operations to the backend, pulls as queries and the rest as mutations.
 * Each operation turns its items into their sent form, calls under the session it was given, and
 * hands the answer to a reader that throws if it does not fit. Publishing capabilities is the
 * exception: its answer is not read. The wire is a parameter, so another one can take the place of
 * the production calls.
 */
import { getAppBuildInfo } from '@/services/foundation/buildInfo';
import type { MobileAgentSession, MobileAgentTransport } from '../runtime/transport';
import { readFieldReceipts, rejection, validateWireAccounting } from './acknowledgements';
import { readPullPage } from './pullPage';
import { fieldActionAsSent, openedEventAsSent, receiptAsSent, taskEventAsSent } from './sentForms';
import { callOf, controlPlane, type MobileAgentWire, productionWire } from './wire';

/** One backend call an operation, its answer checked. Retries are the coordinator's business. */
export function createMobileAgentRelease1Transport(
  wire: MobileAgentWire = productionWire,
): Required<MobileAgentTransport> {
  const send = (name: string, session: MobileAgentSession, args: object) =>
    callOf(session, wire.mutation)(controlPlane(name), { ...args });

  // Both kinds of event share this path. The label only shapes the error: "task_event" gives
  // "mobile_agent_task_event_ack_mismatch".
  async function sendEvents(session: MobileAgentSession, events: { eventId: string }[], label: string) {
    const { accepted, rejected } = validateWireAccounting(
      await send('ingestMobileEventsForSession', session, { events }),
      events.map(({ eventId }) => eventId),
      { idName: 'eventId', label, defaultCode: 'event_rejected' },
    );
    return { acceptedEventIds: accepted, rejected };
  }

  return {
    async pullCommands(request) {
      // The cursors are taken out of the rest so that a null one is left out of the call, not sent
      // as null. The one limit goes out twice, as limit and as subjectLimit.
      const { session, cursor, subjectCursor, limit, ...rest } = request;
      const answer = await callOf(session, wire.query)(controlPlane('pullForSession'), {
        ...rest,
        ...(cursor && { cursor }),
        ...(subjectCursor && { subjectCursor }),
        subjectLimit: limit,
        limit,
      });
      return readPullPage(answer, request);
    },

    async sendCommandReceipts({ session, receipts: claimed }) {
      // Receipts without a command id are held back and rejected here. Their code contains
      // "required", which makes the rejection permanent. They must also stay out of the
      // accounting, as the server's counts cannot include them.
      const receipts = claimed.filter(({ commandId }) => commandId).map(receiptAsSent);
      const unsendable = claimed
        .filter(({ commandId }) => !commandId)
        .map(({ receiptId }) => rejection('receiptId', receiptId, 'command_id_required'));
      // With nothing left to send there is no call, and the null answer adds up against an empty
      // list.
      const { accepted, rejected } = validateWireAccounting(
        receipts.length > 0 ? await send('ingestReceiptsForSession', session, { receipts }) : null,
        receipts.map(({ receiptId }) => receiptId),
        { idName: 'receiptId', label: 'command_receipt', defaultCode: 'receipt_rejected' },
      );
      // Joins both kinds, so the caller learns the fate of each receipt it claimed: of three with
      // one held back, two are settled by the server and one here.
      return { acceptedReceiptIds: accepted, rejected: [...unsendable, ...rejected] };
    },

    sendTaskEvents: ({ session, events }) => sendEvents(session, events.map(taskEventAsSent), 'task_event'),

    sendNotificationOpenedEvents: ({ session, events }) =>
      sendEvents(session, events.map(openedEventAsSent), 'notification_event'),

    async sendFieldActions({ session, actions }) {
      // Answered with receipts instead of counts, so the accounting check does not apply.
      const answer = await send('ingestFieldActionsForSession', session, { actions: actions.map(fieldActionAsSent) });
      return { receipts: readFieldReceipts(answer) };
    },

    async publishCapabilities({ session, manifest }) {
      const { appVersion, nativeBuildVersion } = getAppBuildInfo();
      // The command types go out as a plain list and again inside the full manifest. A failed call
      // rejects, so returning normally means that the call went through.
      await send('upsertCapabilitiesForSession', session, {
        platform: 'android',
        appVersion,
        nativeBuildVersion,
        runtimeVersion: String(manifest.runtimeVersion),
        schemaVersion: manifest.databaseSchemaVersion,
        supportedCommandTypes: manifest.commands.map(({ commandType }) => commandType),
        capabilities: manifest,
      });
    },
  };
}
