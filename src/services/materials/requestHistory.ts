/*
 * Sorts a worker's material requests into titled sections by status, and turns a failure code into
 * the title and text that explain it. Each section has a test of its own on the status, and the
 * tests rest on two lists that share no status, so a request lands in exactly one section.
 */
import type { MaterialRequestRecord } from './requestRecord';

const DELIVERED = ['delivered', 'completed'];
const CLOSED = ['rejected', 'cancelled'];
/** Also in a status that only a newer server knows. */
const isUnderWay = (status: string) => !DELIVERED.includes(status) && !CLOSED.includes(status);

/**
 * The sections come out in this order, whatever the order of the rows.
 */
const SECTIONS: readonly { title: string; holds(status: string): boolean }[] = [
  { title: 'În lucru', holds: isUnderWay },
  { title: 'Livrate', holds: (status) => DELIVERED.includes(status) },
  { title: 'Închise', holds: (status) => CLOSED.includes(status) },
];

/** Only those that have rows, in the order in which they came. */
export const historySections = (rows: readonly MaterialRequestRecord[]) =>
  SECTIONS.map(({ title, holds }) => ({ title, rows: rows.filter(({ status }) => holds(status)) })).filter(
    (section) => section.rows.length > 0,
  );

export const SESSION_REQUIRED = 'material_history_session_required';

const FAILURES: Readonly<Record<string, { title: string; text: string }>> = {
  [SESSION_REQUIRED]: {
    title: 'Intră din nou în cont',
    text: 'Sesiunea a expirat. Cererile salvate pe telefon nu se pierd.',
  },
  material_history_identity_required: {
    title: 'Contul trebuie verificat',
    text: 'Roagă responsabilul să verifice legătura dintre contul tău și profilul de muncitor.',
  },
  material_history_no_access: {
    title: 'Accesul la aceste cereri nu este disponibil',
    text: 'Roagă responsabilul să verifice locațiile la care ai acces.',
  },
  material_history_scope_partial: {
    title: 'Lista nu poate fi încărcată complet',
    text: 'Ai multe locații atribuite. Cere responsabilului să verifice lista; nu afișăm un istoric incomplet drept complet.',
  },
};
const OTHER_FAILURE = {
  title: 'Nu putem încărca cererile acum',
  text: 'Încearcă din nou. Cererile salvate pe telefon rămân aici.',
};

/**
 * `Object.hasOwn` keeps a code such as "toString" from finding what a plain object inherits: that
 * code gets the general text, as an unknown one does.
 */
export const historyFailure = (code: string) => (Object.hasOwn(FAILURES, code) ? FAILURES[code]! : OTHER_FAILURE);
