/*
 * Seeds the safety side of the firm: a hazard assessment for the Aviației site, then trainings and
 * protective equipment for three workers. Dates are offsets from `now`, so the records keep the
 * same age whenever the seed runs.
 */
import type { Writer } from '../store';
import { DEMONSTRATION } from './ids';

const DAY = 86_400_000;
const { company: companyId, sites, workers } = DEMONSTRATION;

/** One site has no assessment yet, and Andrei no records. */
export function seedSafetyRecords(db: Writer, now: number): void {
  const day = (fromToday: number) => now + fromToday * DAY;
  db.insert('siteAssessments', {
    projectId: sites.aviatiei,
    version: 2,
    updatedAt: day(-21),
    hazardTypes: ['lucru_la_inaltime', 'cadere_obiecte', 'utilaje_grele'],
    requiredEIP: ['casca', 'bocanci_s3', 'ham_siguranta'],
    requiredCertifications: ['Aviz medical pentru lucru la înălțime'],
    coordinatorName: 'Ioana Marinescu',
    coordinatorPhone: '+40700000009',
  });
  for (const workerId of [workers.ion, workers.vasile, workers.mihai]) {
    const passed = { companyId, workerId, testResult: 'admis' };
    db.insert('safetyTrainings', { ...passed, type: 'introductiv_general', trainedAt: day(-300) });
    // Trained 120 days ago and valid for 60 more, a span of 180 days. The general training above
    // has no expiry.
    db.insert('safetyTrainings', { ...passed, type: 'periodic', trainedAt: day(-120), expiresAt: day(60) });
    for (const equipmentName of ['Bocanci de protecție S3', 'Cască de protecție']) {
      // Issued 200 days ago with 165 left, 365 days in all.
      const life = { issuedAt: day(-200), expiresAt: day(165) };
      db.insert('protectiveEquipment', { companyId, workerId, equipmentName, status: 'active', ...life });
    }
  }
}
