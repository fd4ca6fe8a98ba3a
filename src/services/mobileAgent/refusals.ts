import { errorText } from '@/utils/errorText';

/** The office has switched the road off for now. */
export const PAUSED = 'mobile_agent_runtime_disabled';

/** Why the server takes a message of a worker no more. The first that a failure's message holds is its code. */
const REFUSALS = [
  'team_membership_changed',
  'team_conversation_forbidden',
  'team_reply_binding_invalid',
  'team_message_idempotency_collision',
  'team_has_no_members',
  'team_message_invalid',
  'thread_not_found',
  'thread_not_active',
  'subject_not_found',
  'conversation_destination_invalid',
  'client_message_id_collision',
  'reply_target_not_found',
  PAUSED,
  'message_body_invalid',
  'message_body_too_long',
];

/** The same for a text, a photo and a voice note. */
export function refusalOf(error: unknown): string | undefined {
  const message = errorText(error);
  return REFUSALS.find((code) => message.includes(code));
}
