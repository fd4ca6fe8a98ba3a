import type { FieldAction } from '@/database/mobileAgentV1';
import { type SiteTaskChoices, TASK_CHOICES_SHOWN } from '@/hooks/fieldWork/useSiteTaskChoices';
import type { MaterialDraft } from '@/services/materials/drafts/draftService';
import { type MaterialRequestDraft, URGENCIES } from '@/services/materials/drafts/requestDraft';
import { textOrNull, toCount, toText } from '@/utils/plainData';
import { formatQuantityMilli } from '@/utils/quantity';

/** Where the worker came from: a form that is still empty is for that site and task. */
export interface MaterialPreset {
  projectId: string | null;
  taskId: string | null;
}

const UNITS = ['buc', 'kg', 'm', 'm²', 'l', 'sac'];

/** The catalogue has more units than these. */
export const unitsFor = (unit: string) => (UNITS.includes(unit) ? UNITS : [...UNITS, unit]);

/** Site and task alone are no content: they may be those of the task that the worker looked at before. */
export function isUntouched(draft: MaterialDraft & Partial<MaterialRequestDraft>): boolean {
  const { submission, materialName, quantity, materialId, notes = '', urgency = 'normal' } = draft;
  return (
    !submission && !materialId && urgency === 'normal' && [materialName, quantity, notes].every((text) => !text.trim())
  );
}

/** The first few, the preset one before all others. */
export function offeredTasks({ tasks }: SiteTaskChoices, presetId: string | null): SiteTaskChoices['tasks'] {
  const isPreset = ({ id }: { id: string }) => id === presetId;
  return [...tasks.filter(isPreset), ...tasks.filter((task) => !isPreset(task))].slice(0, TASK_CHOICES_SHOWN);
}

/** As the worker wrote it. Its task may be somebody else's by now, and the catalogue may know the material no more. */
export function refusedRequest({ operationId, subject, payload }: FieldAction) {
  const { materialName = '', quantity = '', unit = 'buc', notes = '' } = payload;
  return {
    ...{ correctsId: operationId, projectId: subject.subjectId, taskId: null, materialId: null },
    ...{ materialName: toText(materialName), quantity: toText(quantity), unit: toText(unit), notes: toText(notes) },
    urgency: URGENCIES.find((urgency) => urgency === payload.urgency) ?? 'normal',
  };
}

/** The stock knows its material by the catalogue alone. */
export function refusedUse({ operationId, subject, payload }: FieldAction) {
  const { materialId = null, materialName = '', quantityMilli, unit = 'buc' } = payload;
  return {
    ...{ correctsId: operationId, projectId: subject.subjectId, taskId: null, materialId: textOrNull(materialId) },
    ...{
      materialName: toText(materialName),
      quantity: formatQuantityMilli(toCount(quantityMilli)),
      unit: toText(unit),
    },
  };
}
