import { toText } from '@/utils/plainData';

interface Correction {
  /** The refused action that the form was filled from. */
  corrects?: string;
}

export interface MachineForms {
  equipment_usage: Correction & { hours: string; litres: string; notes: string; taskId: string | null };
  equipment_inspection: Correction & { verdict: 'functional' | 'defective'; note: string };
  equipment_defect: Correction & { reason: string };
}

/** What the holder of a machine hands in, each by the name under which it goes to the office. */
export const EMPTY_MACHINE_FORMS: MachineForms = {
  equipment_usage: { hours: '', litres: '', notes: '', taskId: null },
  equipment_inspection: { verdict: 'functional', note: '' },
  equipment_defect: { reason: '' },
};

const amount = (value: unknown) => toText(value ?? '').replace('.', ',');

/** The form as it was when this was handed in. Its task may be somebody else's by now. */
export const machineFormOf: {
  [Name in keyof MachineForms]: (payload: Record<string, unknown>) => MachineForms[Name];
} = {
  equipment_usage: ({ hoursUsed, fuelUsed, notes = '' }) => ({
    ...{ hours: amount(hoursUsed), litres: amount(fuelUsed) },
    ...{ notes: toText(notes), taskId: null },
  }),
  equipment_inspection: ({ verdict, note = '' }) => ({
    verdict: verdict === 'defective' ? 'defective' : 'functional',
    note: toText(note),
  }),
  equipment_defect: ({ reason = '' }) => ({ reason: toText(reason) }),
};
