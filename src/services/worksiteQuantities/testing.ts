import { addDaysToKey } from '@/utils/romaniaDay';
import { todayDayKey } from './quantityRules';
import type { QuantityInput } from './worksiteQuantitiesStore';

/** Concrete poured yesterday on the demonstration's site with an estimate, which counts its first line by the hundred. */
export const pouredConcrete = (changes: Partial<QuantityInput> = {}): QuantityInput => ({
  projectId: 'site_bloc_aviatiei',
  projectName: 'Bloc de locuințe Aviației',
  lineCode: '01.06',
  lineLabel: '01.06 · Beton în radier C25/30',
  unitLabel: 'mc',
  unitMultiplier: changes.lineCode === '01.01' ? 100 : 1,
  dayKey: addDaysToKey(todayDayKey(), -1),
  quantityDeltaMilli: 12_500,
  note: '',
  photoUris: [],
  ...changes,
});
