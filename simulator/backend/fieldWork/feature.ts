import type { MutationContext } from '../define';
import type { Subject } from '../rules/agent/subjects';
import type { Document } from '../store';

export interface FieldContext extends MutationContext {
  worker: Document<'workers'>;
}

/** Its owner, its hash and its site have been checked, and it has not been seen before. Its payload is unchecked. */
export interface FieldAction {
  operationId: string;
  idempotencyKey: string;
  subject: Subject;
  payload: Record<string, unknown>;
  evidence?: Record<string, unknown>;
  occurredAt: number;
}

export interface TaskEvent {
  eventId: string;
  taskId: string;
  eventType: string;
  occurredAt: number;
  details: Record<string, unknown>;
}

/** The id of the record that the action made or changed, or why a person has to look at it. */
export type FieldOutcome = string | { reviewCode: string };

/** What a feature makes of the work that phones report. To refuse it, throw a `refusal`: its writes are undone. */
export interface FieldFeature {
  /** By action type. */
  actions?: Record<string, (context: FieldContext, action: FieldAction) => FieldOutcome>;
  onTaskEvent?(context: FieldContext, event: TaskEvent): void;
}
