/*
 * Turns the snapshot of a field subject into the Romanian words a worker reads: a section label, a
 * status caption, a title and a one-line summary. The status word comes from fieldSubjectStatus
 * and is then looked up in the caption tables, the subject type's own table being handed over
 * before the shared one. Title and summary take the first usable text from the payload and end in
 * a fixed phrase when it offers none. Nothing here keeps state.
 */
import type { FieldSubjectType } from '@/database/mobileAgentV1';
import { copy } from '@/i18n/copy';
import { firstText, isRecord, trimmedOrNull } from '@/utils/plainData';
import { type Captions, captionOf } from './captions';
import { equipmentCategoryWords } from './equipmentWords';
import { fieldSubjectStatus, type ShownSubject } from './status';

/** In the order in which they are shown; whoever shows a label looks it up. */
export const FIELD_SUBJECT_SECTIONS = [
  { type: 'task', label: 'Lucrări', icon: 'checkbox-outline' },
  { type: 'issue', label: 'Probleme', icon: 'warning-outline' },
  { type: 'material_request', label: 'Materiale', icon: 'cube-outline' },
  { type: 'equipment', label: 'Echipamente', icon: 'construct-outline' },
  { type: 'document', label: 'Documente', icon: 'document-text-outline' },
  { type: 'site', label: 'Șantiere', icon: 'location-outline' },
] as const satisfies readonly { type: FieldSubjectType; label: string; icon: string }[];

const STATUS_CAPTIONS: Captions = {
  pending: 'De început',
  assigned: 'Atribuit',
  accepted: 'Acceptat',
  paused: 'În pauză',
  declined: 'Refuzată',
  completion_submitted: 'Trimis la verificare',
  completed: 'Lucrare terminată',
  cancelled: 'Anulată',
  in_progress: 'În lucru',
  blocked: 'Blocat',
  rework_requested: 'De refăcut',
  submitted: 'De semnat',
  partially_signed: 'De semnat',
  ready: 'Gata',
  delivered: 'Livrat',
  open: 'Deschisă',
  acknowledged: 'Preluată',
  reported: 'Raportată',
  resolved: 'Rezolvată, se verifică',
  closed: 'Închisă',
  held: 'În custodia ta',
};

/**
 * Holds the words that read differently for one type: a "completed" material request is "Primită",
 * while the shared table would call it "Lucrare terminată".
 */
const OWN_STATUS_CAPTIONS: Partial<Record<FieldSubjectType, Captions>> = {
  material_request: {
    pending: 'Trimisă',
    approved: 'Aprobată',
    preparing: 'Se pregătește',
    ready: 'Gata de ridicare',
    delivered: 'Livrată',
    completed: 'Primită',
    rejected: 'Respinsă',
    cancelled: 'Anulată',
  },
  equipment: {
    disponibil: 'Disponibil',
    in_folosinta: 'În folosință',
    in_service: 'În service',
    defect: 'Defect',
    vandut: 'Retras',
  },
};

export function fieldStatusLabel(status: string): string {
  return captionOf(status, STATUS_CAPTIONS);
}

export function fieldSubjectStatusLabel(snapshot: ShownSubject): string {
  // A type without a table of its own gets an empty one, which leaves the shared captions to
  // decide.
  const own = OWN_STATUS_CAPTIONS[snapshot.subject.subjectType] ?? {};
  return captionOf(fieldSubjectStatus(snapshot), own, STATUS_CAPTIONS);
}

export function fieldSubjectTitle({ payload }: ShownSubject): string {
  // The order is the precedence: a subject with both a title and a request number is shown by its
  // title.
  const { title, name, templateName, requestNumber, reportNumber } = payload;
  return firstText(title, name, templateName, requestNumber, reportNumber) ?? copy('Element de șantier');
}

export function fieldSubjectSummary({ subject, payload }: ShownSubject): string {
  switch (subject.subjectType) {
    case 'task':
      return firstText(payload.description, payload.location) ?? copy('Lucrare primită');
    case 'issue':
      return firstText(payload.description, payload.location) ?? copy('Problemă raportată');
    case 'material_request': {
      // Only the first item is named. When items is no array or is empty, first is undefined, the
      // record check gives false and the fixed phrase is used.
      const [first]: unknown[] = Array.isArray(payload.items) ? payload.items : [];
      return firstText(isRecord(first) && first.materialName) ?? copy('Cerere de materiale');
    }
    case 'equipment': {
      // A missing code or category is filtered out, so the dot stands only between two facts. With
      // neither, join gives an empty string, which is why the fallback uses || and not ??.
      const facts = [trimmedOrNull(payload.code), equipmentCategoryWords(trimmedOrNull(payload.category))];
      return facts.filter(Boolean).join(' · ') || copy('Echipament atribuit');
    }
    case 'document':
      return firstText(payload.formNumber) ?? copy('Document pentru verificare');
    // Takes sites and whatever other type has no case above.
    default:
      return firstText(payload.address) ?? copy('Șantier');
  }
}
