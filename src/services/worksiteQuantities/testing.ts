import { addDaysToKey } from '@/utils/romaniaDay';
import { todayDayKey } from './quantityRules';
import type { QuantityInput } from './worksiteQuantitiesStore';

/** Concrete poured yesterday on the demonstration's site with an estimate. */
export const pouredConcrete = (changes: Partial<QuantityInput> = {}): QuantityInput => ({
  projectId: 'site_bloc_aviatiei',
  projectName: 'Bloc de locuințe Aviației',
  lineCode: '01.06',
  lineLabel: '01.06 · Beton în radier C25/30',
  unitLabel: 'mc',
  unitMultiplier: 1,
  dayKey: addDaysToKey(todayDayKey(), -1),
  quantityDeltaMilli: 12_500,
  note: '',
  photoUris: [],
  ...changes,
});
