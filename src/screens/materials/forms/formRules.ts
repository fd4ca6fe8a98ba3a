import { type SiteTaskChoices, TASK_CHOICES_SHOWN } from '@/hooks/fieldWork/useSiteTaskChoices';

const UNITS = ['buc', 'kg', 'm', 'm²', 'l', 'sac'];

/** The catalogue has more units than these. */
export const unitsFor = (unit: string) => (UNITS.includes(unit) ? UNITS : [...UNITS, unit]);

/** The first few, the preset one before all others. */
export function offeredTasks({ tasks }: SiteTaskChoices, presetId: string | null): SiteTaskChoices['tasks'] {
  const isPreset = ({ id }: { id: string }) => id === presetId;
  return [...tasks.filter(isPreset), ...tasks.filter((task) => !isPreset(task))].slice(0, TASK_CHOICES_SHOWN);
}
