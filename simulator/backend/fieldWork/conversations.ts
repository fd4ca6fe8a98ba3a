/*
 * Turns a text a worker wrote on the phone into a message on the action's subject, and answers
 * with that message's id.
 */
import { checkedBody, receiveWorkerMessage } from '../rules/agent/threads';
import type { FieldFeature } from './feature';

/**
 * Blank and non-string values become undefined, which lets the `??` below fall back to the
 * operation id.
 */
const textOf = (value: unknown) => (typeof value === 'string' && value.trim()) || undefined;

export const conversationWork: FieldFeature = {
  actions: {
    conversation_text: ({ db, worker }, { operationId, subject: { subjectType, subjectId }, payload, occurredAt }) =>
      receiveWorkerMessage(db, worker, {
        to: { subjectType, subjectId },
        clientMessageId: textOf(payload.clientMessageId) ?? operationId,
        body: checkedBody(payload.body),
        mediaKind: 'text',
        replyToMessageId: textOf(payload.replyToMessageId),
        occurredAt,
      })._id,
  },
};
