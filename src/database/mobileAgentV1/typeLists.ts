/**
 * Holds the default switch and the closed lists of command, subject and action names. The union
 * types are derived from the lists, so a name added to a list is at once allowed by the compiler
 * and by `isOneOf`.
 */
export const MOBILE_AGENT_V1_ENABLED_BY_DEFAULT = true;

/** The capability manifest publishes them in this order. */
export const MOBILE_AGENT_V1_COMMAND_TYPES = [
  'refresh_context_v1',
  'present_message_v1',
  'present_task_v1',
  'present_document_v1',
  'request_health_snapshot_v1',
] as const;

export const FIELD_SUBJECT_TYPES = ['task', 'issue', 'material_request', 'equipment', 'document', 'site'] as const;

export const FIELD_ACTION_TYPES = [
  'conversation_text',
  'conversation_voice',
  'conversation_photo',
  'task_event',
  'issue_report',
  'material_request',
  'equipment_custody',
  'equipment_defect',
  'equipment_inspection',
  'equipment_usage',
  'daily_log_create',
  'material_consumption',
] as const;

export type MobileAgentCommandType = (typeof MOBILE_AGENT_V1_COMMAND_TYPES)[number];
export type FieldSubjectType = (typeof FIELD_SUBJECT_TYPES)[number];
export type FieldActionType = (typeof FIELD_ACTION_TYPES)[number];

export function isOneOf<Member>(list: readonly Member[], value: unknown): value is Member {
  // The cast only satisfies the compiler. The comparison is strict, so null, a number or a
  // differently cased name gives false.
  return list.includes(value as Member);
}
