import { textOrNull, toText } from '@/utils/plainData';

export interface MachineForms {
  equipment_usage: { hours: string; litres: string; notes: string; taskId: string | null };
  equipment_inspection: { verdict: 'functional' | 'defective'; note: string };
  equipment_defect: { reason: string };
}

/** What the holder of a machine hands in, each by the name under which it goes to the office. */
export const EMPTY_MACHINE_FORMS: MachineForms = {
  equipment_usage: { hours: '', litres: '', notes: '', taskId: null },
  equipment_inspection: { verdict: 'functional', note: '' },
  equipment_defect: { reason: '' },
};

const amount = (value: unknown) => toText(value ?? '').replace('.', ',');

/** The form as it was when this was handed in. */
export const machineFormOf: {
  [Name in keyof MachineForms]: (payload: Record<string, unknown>) => MachineForms[Name];
} = {
  equipment_usage: ({ hoursUsed, fuelUsed, notes = '', taskId }) => ({
    ...{ hours: amount(hoursUsed), litres: amount(fuelUsed) },
    ...{ notes: toText(notes), taskId: textOrNull(taskId) },
  }),
  equipment_inspection: ({ verdict, note = '' }) => ({
    verdict: verdict === 'defective' ? 'defective' : 'functional',
    note: toText(note),
  }),
  equipment_defect: ({ reason = '' }) => ({ reason: toText(reason) }),
};
