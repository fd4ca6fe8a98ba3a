/*
 * Builds filled forms for a worker and turns two of them into signature requests. A form pairs a
 * preview, which declares the fields, with data keyed by the ids of those fields, and may carry a
 * PDF. seedForms reads Ion's stored name, builds both forms around it and gives them the same
 * deadline.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type FilledForm, requestSignature } from '../rules/forms/intents';
import { keepSourcePdf, type PdfContent } from '../rules/forms/sourcePdf';
import type { Storage } from '../storage';
import type { Writer } from '../store';
import { DEMONSTRATION } from './ids';

export const SIGNING_TIME_MS = 14 * 86_400_000;

const field = (id: string, label: string, type = 'text') => ({ id, label, type, required: true });

const requiresSignatures = [
  { role: 'worker', label: 'Lucrătorul', required: true },
  { role: 'supervisor', label: 'Șeful de șantier', required: false },
];

/**
 * The keys of `data` repeat the field ids by hand, so renaming a field means renaming its key too.
 */
export const equipmentForm = (workerName: string): FilledForm => ({
  preview: {
    version: 2,
    name: 'Primire echipament de protecție',
    type: 'Proces-verbal',
    description: 'Am primit echipamentul de mai jos și îl port pe șantier.',
    fields: [
      field('workerName', 'Lucrător'),
      field('items', 'Echipament primit'),
      field('instructed', 'Mi s-a arătat cum se folosește', 'checkbox'),
    ],
    requiresSignatures,
  },
  data: { workerName, items: 'Cască, vestă reflectorizantă, bocanci, două perechi de mănuși', instructed: true },
  notes: 'Echipamentul stricat se schimbă la magazie.',
  pdf: null,
});

export const pdfForm = (workerName: string, name: string, pdf: PdfContent): FilledForm => ({
  preview: {
    version: 1,
    name,
    type: 'Instruire',
    description: 'Citește toate paginile, apoi semnează.',
    fields: [field('workerName', 'Lucrător')],
    requiresSignatures,
  },
  data: { workerName },
  notes: null,
  pdf,
});

/**
 * Reads the PDF from this module's own folder on each call, and readFileSync throws if it is
 * absent. The bytes go through keepSourcePdf first, because the form carries what that call
 * returns.
 */
export function workAtHeightForm(workerName: string, storage: Storage): FilledForm {
  const bytes = readFileSync(join(__dirname, 'workAtHeight.pdf'));
  const pdf = keepSourcePdf(storage, bytes, 'Lucrul la înălțime.pdf', 3);
  return pdfForm(workerName, 'Instrucțiuni pentru lucrul la înălțime', pdf);
}

export function seedForms(db: Writer, now: number, storage: Storage): void {
  // The worker must be seeded before this runs; the assertion would otherwise let the
  // destructuring throw.
  const { _id: workerId, name } = db.get('workers', DEMONSTRATION.workers.ion)!;
  for (const form of [workAtHeightForm(name, storage), equipmentForm(name)]) {
    requestSignature(db, { ...form, workerId, expiresAt: now + SIGNING_TIME_MS }, now);
  }
}
