/*
 * Lists incidents and safety records, and records trainings, handed-over equipment and site
 * assessments. Rows about a worker take their owner fields from `ownerNamed`, which stops at an
 * unknown worker before anything is inserted. Trainings and equipment are added beside the earlier
 * ones, while a site's assessment replaces the one before it.
 */
import { ownerOf } from '../rules/agent/access';
import type { Tables } from '../schema';
import type { Reader } from '../store';
import type { ControlParts } from './parts';

const DAY = 86_400_000;
const TRAINING_LIFE = 180 * DAY;
const EQUIPMENT_LIFE = 365 * DAY;

/**
 * The answer is spread into the new row, so its fields tie the row to the worker.
 */
function ownerNamed(db: Reader, workerId: string) {
  const worker = db.get('workers', workerId);
  if (!worker) throw new Error('There is no such worker');
  return ownerOf(worker);
}

/** The office's side of safety at work. */
export function safetyControls({ store, now }: ControlParts) {
  return {
    /** Of the whole firm, newest first. */
    listSafetyIncidents: () =>
      store
        .read((db) =>
          db.all('safetyIncidents').map((incident) => ({
            ...incident,
            workerName: db.get('workers', incident.workerId)?.name,
            projectName: db.get('projects', incident.projectId)?.name,
          })),
        )
        .value.reverse(),
    // Trainings and equipment are the worker's own; the assessments are those of all sites,
    // whoever asks.
    readSafetyRecords: ({ workerId }: { workerId: string }) =>
      store.read((db) => ({
        trainings: db.all('safetyTrainings', (one) => one.workerId === workerId),
        equipment: db.all('protectiveEquipment', (one) => one.workerId === workerId),
        assessments: db.all('siteAssessments'),
      })).value,
    /** As the next version. */
    setSiteAssessment(assessment: Omit<Tables['siteAssessments'], 'version' | 'updatedAt'>): void {
      store.transact((db) => {
        if (!db.get('projects', assessment.projectId)) throw new Error('There is no such site');
        // The earlier row is removed and only its version number lives on: after version 3 comes
        // 4, and a first assessment gets 1.
        const last = db.first('siteAssessments', ({ projectId }) => projectId === assessment.projectId);
        if (last) db.remove('siteAssessments', last._id);
        // `version` and `updatedAt` stand after the spread, so they hold even if the given
        // assessment carries such fields.
        db.insert('siteAssessments', { ...assessment, version: (last?.version ?? 0) + 1, updatedAt: now() });
      });
    },
    addSafetyTraining({ workerId, type, isPassed }: { workerId: string; type: string; isPassed: boolean }): void {
      // Only a passed 'periodic' training runs out, 180 days from now. Other types, and failed
      // ones, are recorded without an end.
      const expiresAt = isPassed && type === 'periodic' ? now() + TRAINING_LIFE : undefined;
      const training = { type, trainedAt: now(), testResult: isPassed ? 'admis' : 'respins', expiresAt };
      store.transact((db) => db.insert('safetyTrainings', { ...ownerNamed(db, workerId), ...training }));
    },
    issueProtectiveEquipment({ workerId, equipmentName }: { workerId: string; equipmentName: string }): void {
      // A name of blanks alone is refused before the store is touched.
      if (!equipmentName.trim()) throw new Error('Say what was handed over');
      const item = { equipmentName, status: 'active', issuedAt: now(), expiresAt: now() + EQUIPMENT_LIFE };
      store.transact((db) => db.insert('protectiveEquipment', { ...ownerNamed(db, workerId), ...item }));
    },
  };
}
