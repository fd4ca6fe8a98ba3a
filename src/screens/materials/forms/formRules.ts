import type { FieldAction } from '@/database/mobileAgentV1';
import { type SiteTaskChoices, TASK_CHOICES_SHOWN } from '@/hooks/fieldWork/useSiteTaskChoices';
import { URGENCIES } from '@/services/materials/drafts/requestDraft';
import { textOrNull, toCount, toText } from '@/utils/plainData';
import { formatQuantityMilli } from '@/utils/quantity';

const UNITS = ['buc', 'kg', 'm', 'm²', 'l', 'sac'];

/** The catalogue has more units than these. */
export const unitsFor = (unit: string) => (UNITS.includes(unit) ? UNITS : [...UNITS, unit]);

/** The first few, the preset one before all others. */
export function offeredTasks({ tasks }: SiteTaskChoices, presetId: string | null): SiteTaskChoices['tasks'] {
  const isPreset = ({ id }: { id: string }) => id === presetId;
  return [...tasks.filter(isPreset), ...tasks.filter((task) => !isPreset(task))].slice(0, TASK_CHOICES_SHOWN);
}

export function refusedRequest({ payload }: FieldAction) {
  const { materialName = '', quantity = '', unit = 'buc', notes = '' } = payload;
  return {
    // The catalogue may know the material no more.
    ...{ materialName: toText(materialName), quantity: toText(quantity), unit: toText(unit), materialId: null },
    ...{ notes: toText(notes), urgency: URGENCIES.find((urgency) => urgency === payload.urgency) ?? 'normal' },
  };
}

/** The stock knows its material by the catalogue alone. */
export function refusedUse({ payload }: FieldAction) {
  const { materialId = null, materialName = '', quantityMilli, unit = 'buc' } = payload;
  const quantity = formatQuantityMilli(toCount(quantityMilli));
  return { materialId: textOrNull(materialId), materialName: toText(materialName), quantity, unit: toText(unit) };
}
