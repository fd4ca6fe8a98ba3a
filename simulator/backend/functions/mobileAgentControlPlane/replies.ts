/*
 * Stores a text reply from a worker's phone, once the phone and the worker's access to the agent
 * are checked, and returns the ids of the message and its thread.
 */
import { v } from 'convex/values';
import { mutation } from '../../define';
import { FROM_PHONE, requireAgentEnabled, requirePhone } from '../../rules/agent/access';
import { checkedBody, receiveWorkerMessage } from '../../rules/agent/threads';

export const replyToThreadForSession = mutation({
  args: {
    ...FROM_PHONE,
    destination: v.optional(v.literal('office')),
    threadId: v.optional(v.string()),
    clientMessageId: v.string(),
    body: v.string(),
    occurredAt: v.number(),
    replyToMessageId: v.optional(v.string()),
  },
  // The token and device id are taken out by name so that the rest, spread into the message below,
  // holds just clientMessageId, occurredAt and replyToMessageId.
  run: (context, { sessionToken, deviceId, destination, threadId, body, ...reply }) => {
    const { worker } = requirePhone(context, { sessionToken, deviceId });
    requireAgentEnabled(context.db, worker._id);
    const message = receiveWorkerMessage(context.db, worker, {
      ...reply,
      to: { destination, threadId },
      body: checkedBody(body),
      mediaKind: 'text',
    });
    return { messageId: message._id, threadId: message.threadId };
  },
});
