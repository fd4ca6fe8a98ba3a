/*
 * Exchanges commands, subjects and reports with the agent on a worker's phone. Each call first
 * passes `requirePhone`, and the worker found there, not one named by the phone, owns whatever is
 * stored or returned. The phone publishes what it supports, pulls commands and subjects by two
 * separate cursors, and sends back receipts, events and field actions in batches.
 */
import { v } from 'convex/values';
import { mutation, query, refusal } from '../../define';
import { FROM_PHONE, isAgentEnabled, ownerOf, requirePhone } from '../../rules/agent/access';
import { manifestOf, pullCommands } from '../../rules/agent/commands';
import { ingestFieldAction, sentFieldAction } from '../../rules/agent/fieldActions';
import { ingestEach, sentEvent, sentReceipt, takeEvent, takeReceipt } from '../../rules/agent/reports';
import { pullSubjects } from '../../rules/agent/subjects';
import { bindDevice } from '../../rules/sessions';

const PROTOCOL_VERSION = 2;

export const upsertCapabilitiesForSession = mutation({
  args: {
    ...FROM_PHONE,
    platform: v.string(),
    appVersion: v.string(),
    nativeBuildVersion: v.string(),
    runtimeVersion: v.string(),
    schemaVersion: v.number(),
    supportedCommandTypes: v.array(v.string()),
    capabilities: v.any(),
  },
  // `published` is what remains once the token and the device are taken out, so the session token
  // does not end up in the stored manifest.
  run: (context, { sessionToken, deviceId, supportedCommandTypes, ...published }) => {
    const { db } = context;
    const { worker, session } = requirePhone(context, { sessionToken, deviceId });
    bindDevice(db, session, deviceId);
    const fields = { ...ownerOf(worker), deviceId, supportedCommandTypes, published };
    // There is one manifest for each worker and device: publishing again updates it instead of
    // adding a second.
    const known = manifestOf(db, worker._id, deviceId);
    if (known) db.patch('agentManifests', known._id, fields);
    else db.insert('agentManifests', fields);
  },
});

export const pullForSession = query({
  args: {
    ...FROM_PHONE,
    protocolVersion: v.number(),
    supportedCommandTypes: v.array(v.string()),
    fieldSubjectProtocolVersion: v.literal(1),
    cursor: v.optional(v.string()),
    subjectCursor: v.optional(v.string()),
    limit: v.number(),
    subjectLimit: v.number(),
  },
  run: (context, args) => {
    const { db } = context;
    const workerId = requirePhone(context, args).worker._id;
    if (args.protocolVersion !== PROTOCOL_VERSION) throw refusal('protocol_unsupported', 'Unknown pull protocol');
    // A disabled agent is not refused. The phone still gets an answer with `enabled` false, and
    // both pulls are told of it.
    const isEnabled = isAgentEnabled(db, workerId);
    return {
      enabled: isEnabled,
      protocolVersion: PROTOCOL_VERSION,
      ...pullCommands(db, { ...args, workerId, isEnabled }),
      subjectSync: pullSubjects(db, { workerId, isEnabled, cursor: args.subjectCursor, limit: args.subjectLimit }),
    };
  },
});

export const ingestReceiptsForSession = mutation({
  args: { ...FROM_PHONE, receipts: v.array(sentReceipt) },
  // The phone is checked once for the whole batch; `receiptId` names the field that identifies
  // each entry.
  run: (context, args) =>
    ingestEach({ ...context, worker: requirePhone(context, args).worker }, args.receipts, 'receiptId', takeReceipt),
});

export const ingestMobileEventsForSession = mutation({
  args: { ...FROM_PHONE, events: v.array(sentEvent) },
  run: (context, args) =>
    ingestEach({ ...context, worker: requirePhone(context, args).worker }, args.events, 'eventId', takeEvent),
});

export const ingestFieldActionsForSession = mutation({
  args: { ...FROM_PHONE, actions: v.array(sentFieldAction) },
  run: (context, args) => {
    const { worker } = requirePhone(context, args);
    // Answers with one receipt for each action, in the order in which they were sent.
    return { receipts: args.actions.map((action) => ingestFieldAction({ ...context, worker }, args.deviceId, action)) };
  },
});
