/*
 * Gives the status of the recovery copy its words, its icon and its colour. The kind of status is
 * the key throughout: the table holds the texts, and the icon is picked by testing for verified
 * first, then for a warning, with a neutral cloud for the rest. Callers may ask for an icon before
 * a status has been read.
 */
import type { IconName } from '@/components/Icon';
import type { RecoveryStatus } from '@/services/recovery';
import { GN_ACCENTS, TONES } from '@/theme/ink';

/**
 * Taken from the service's own type, so a kind added there needs a text in the table below before
 * this compiles.
 */
type StatusKind = RecoveryStatus['kind'];

/** Source texts for the lookup. */
export const recoveryStatusCopy: Readonly<Record<StatusKind, { title: string; body: string }>> = {
  unsupported: {
    title: 'Actualizare necesară',
    body: 'Această versiune a aplicației nu poate afișa starea copiei. Verifică actualizarea cu administratorul.',
  },
  not_configured: {
    title: 'Copia nu este configurată',
    body: 'Acest telefon nu are încă o copie configurată. Verifică activarea cu administratorul.',
  },
  authorization_required: {
    title: 'Verifică autentificarea',
    body: 'Nu putem verifica copia pentru contul curent. Reîncearcă; dacă problema rămâne, cere ajutor.',
  },
  unavailable: {
    title: 'Starea nu poate fi citită',
    body: 'Nu putem confirma starea acum. Asta nu înseamnă că datele lipsesc. Reîncearcă.',
  },
  read_error: {
    title: 'Verificarea locală nu este disponibilă',
    body: 'Copia este afișată separat. Nu putem confirma încă ce date de pe telefon acoperă.',
  },
  attention: {
    title: 'Copia are nevoie de atenție',
    body: 'Mai multe încercări nu au avansat. Verifică internetul și reîncearcă. Dacă problema rămâne, cere ajutor.',
  },
  pending: {
    title: 'Copie în așteptare',
    body: 'Mai sunt date de inclus sau de verificat. Pontajele nu sunt șterse din cauza acestei stări.',
  },
  checking: {
    title: 'Verificare în curs',
    body: 'Verificarea nu s-a încheiat. Mai jos vezi ultima confirmare disponibilă.',
  },
  verified: {
    title: 'Ultima verificare reușită',
    body: 'Verificarea acoperă datele până la momentul de mai jos. Datele mai noi pot fi încă în așteptare.',
  },
  not_started: {
    title: 'Prima copie în așteptare',
    body: 'Încă nu avem o copie verificată pentru acest telefon.',
  },
};

/**
 * The element type includes undefined only so that includes() accepts a kind that is not known
 * yet; undefined itself is not in the list, so it is no warning.
 */
const WARNINGS: readonly (StatusKind | undefined)[] = [
  'attention',
  'authorization_required',
  'not_configured',
  'read_error',
  'unavailable',
];

export const isRecoveryWarning = (kind: StatusKind | undefined) => WARNINGS.includes(kind);

/**
 * Returns the neutral cloud for undefined as well as for pending, checking, not_started and
 * unsupported, so waiting for the first read does not look like an alarm.
 */
export function recoveryStatusIcon(kind: StatusKind | undefined): { name: IconName; color: string } {
  if (kind === 'verified') return { name: 'cloud-done-outline', color: GN_ACCENTS.lime };
  if (isRecoveryWarning(kind)) return { name: 'alert-circle-outline', color: TONES.amber.base };
  return { name: 'cloud-outline', color: GN_ACCENTS.steel };
}
