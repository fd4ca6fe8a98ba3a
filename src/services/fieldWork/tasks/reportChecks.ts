export const REPORT_OBSTACLES = {
  hours: { title: 'Ore invalide', message: 'Scrie orele ca 7:30 sau 7,5.' },
  freeHours: { title: 'Ore invalide', message: 'Introdu un număr valid de ore lucrate.' },
  unsentPhoto: {
    title: 'Poza nu s-a trimis',
    message: 'O poză nu s-a trimis încă. Pornește internetul, atinge poza, apoi trimite din nou.',
  },
  noPhoto: {
    title: 'Lipsește poza',
    message: 'Biroul cere o poză cu lucrarea gata. Fă o poză (ai nevoie de internet) și trimite din nou.',
  },
} as const;

interface ReportForm {
  hours: { value: object | null; isFreeField: boolean };
  photos: { unsent: boolean; readyEvidenceIds: readonly string[] };
  requiresPhoto: boolean;
}

/** Why a completion report cannot be sent as it stands. */
export function reportObstacle({ hours, photos, requiresPhoto }: ReportForm) {
  if (!hours.value && !hours.isFreeField) return REPORT_OBSTACLES.hours;
  if (photos.unsent) return REPORT_OBSTACLES.unsentPhoto;
  if (requiresPhoto && photos.readyEvidenceIds.length === 0) return REPORT_OBSTACLES.noPhoto;
  return hours.value ? null : REPORT_OBSTACLES.freeHours;
}
