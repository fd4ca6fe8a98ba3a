import type { FieldAction, FieldSubjectSnapshot } from '@/database/mobileAgentV1';
import { STEPS_EVENT } from '@/database/mobileAgentV1/states';
import { isRecord } from '@/utils/plainData';

export interface TaskStepItem {
  id: string;
  text: string;
  checked: boolean;
  required: boolean;
}

/** What a list was made from. It travels with the ticks, so that the backend can refuse those of an older list. */
export type TaskStepsBinding = {
  version: 1;
  templateId: string;
  templateVersion: string;
  taskRevision: string;
  baseSubmissionId: string | null;
};

export interface TaskSteps {
  name: string;
  items: TaskStepItem[];
  binding: TaskStepsBinding | null;
  missingRequired: number;
}

export interface TaskStepsView {
  steps: TaskSteps | null;
  phase: 'loading' | 'unavailable' | 'pending' | 'attention' | 'changed' | 'none' | 'received' | 'cached' | 'ready';
  editable: boolean;
  /** The worker's ticks that the server refused because it had a newer list: the one that is shown. */
  refused?: TaskSteps | null;
}

export interface TaskStepsSources {
  loaded: boolean;
  error: boolean;
  snapshot: Pick<FieldSubjectSnapshot, 'payload' | 'serverRevision' | 'deletedAt'> | null;
  /** The ticks that were saved last. */
  action: Pick<FieldAction, 'payload' | 'state' | 'serverReceiptStatus'> | null;
  /** Undefined while the backend has not answered, null when it says that there is no list. */
  live?: unknown;
  blocked: boolean;
}

const MOST_STEPS = 60;
const BINDING_TEXTS = ['templateId', 'templateVersion', 'taskRevision'] as const;

const isItem = (item: unknown): item is TaskStepItem =>
  isRecord(item) &&
  typeof item.id === 'string' &&
  typeof item.text === 'string' &&
  typeof item.checked === 'boolean' &&
  typeof item.required === 'boolean';

const isBinding = (binding: unknown): binding is TaskStepsBinding =>
  isRecord(binding) &&
  binding.version === 1 &&
  BINDING_TEXTS.every((name) => typeof binding[name] === 'string') &&
  (binding.baseSubmissionId === null || typeof binding.baseSubmissionId === 'string');

const countMissing = (items: TaskStepItem[]) => items.filter(({ required, checked }) => required && !checked).length;

export function readTaskStepsSnapshot(raw: unknown): TaskSteps | null {
  if (!isRecord(raw)) return null;
  const { name, items, binding } = raw;
  if (typeof name !== 'string' || !Array.isArray(items) || !items.every(isItem)) return null;
  if (new Set(items.map(({ id }) => id)).size !== items.length) return null;
  const isWhole = items.length > 0 && items.length <= MOST_STEPS;
  return {
    name,
    items: items.slice(0, MOST_STEPS),
    binding: isWhole && isBinding(binding) ? binding : null,
    missingRequired: countMissing(items),
  };
}

/** A list without a binding is neither the same as another nor different from it. */
function compare(one: TaskSteps | null, other: TaskSteps | null): 'same' | 'different' | 'unknown' {
  const [first, second] = [one?.binding, other?.binding];
  if (!first || !second) return 'unknown';
  const isSame = [...BINDING_TEXTS, 'baseSubmissionId' as const].every((name) => first[name] === second[name]);
  return isSame ? 'same' : 'different';
}

const readOnly = (phase: TaskStepsView['phase'], steps: TaskSteps | null = null) => ({ steps, phase, editable: false });

export function taskStepsPresentation(sources: TaskStepsSources): TaskStepsView {
  const { loaded, error, snapshot, action, live, blocked } = sources;
  if (!loaded) return readOnly('loading');
  if (error || typeof snapshot?.deletedAt === 'number') return readOnly('unavailable');

  const saved = readTaskStepsSnapshot(action?.payload.stepsSnapshot);
  const cached = snapshot?.payload.taskSteps;
  const baseRevision = action?.payload.taskBaseRevision;
  // The live list is read once; the phone's copy may have overtaken it since the save.
  const isLiveStale =
    compare(readTaskStepsSnapshot(live), saved) === 'same' &&
    compare(readTaskStepsSnapshot(cached), saved) === 'different' &&
    typeof baseRevision === 'number' &&
    (snapshot?.serverRevision ?? 0) > baseRevision;
  const source = isLiveStale || live === undefined ? cached : live;
  const current = readTaskStepsSnapshot(source);
  const hasChanged = compare(current, saved) === 'different';

  if (action && action.state !== 'done') {
    if (action.state !== 'dead_letter') return readOnly('pending', saved);
    if (action.serverReceiptStatus !== 'rejected' || !hasChanged) return readOnly('attention', saved);
    return { steps: current, phase: 'changed', editable: !blocked, refused: saved };
  }
  if (source === null) return readOnly('none');
  if (action && !hasChanged && saved) return readOnly('received', saved);
  if (!current) return readOnly('unavailable');
  const unsaved = live === undefined ? 'cached' : 'ready';
  return { steps: current, phase: action ? 'received' : unsaved, editable: current.binding !== null && !blocked };
}

/** Null for a list that cannot be saved, and for ticks that are not its own. */
export function stepsPayload(steps: TaskSteps, checkedIds: readonly string[], taskBaseRevision: number) {
  const items = steps.items.map((item) => ({ ...item, checked: checkedIds.includes(item.id) }));
  if (!steps.binding || items.filter(({ checked }) => checked).length !== checkedIds.length) return null;
  return {
    eventType: STEPS_EVENT,
    binding: steps.binding,
    checkedItemIds: [...checkedIds].sort(),
    stepsSnapshot: { ...steps, items, missingRequired: countMissing(items) },
    taskBaseRevision,
  };
}
