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
