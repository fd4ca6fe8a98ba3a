/*
 * Adds an announcement for the company and a training document of Ion's whose `expiring` status is
 * written directly, with no date beside it to derive it from.
 */
import type { Writer } from '../store';
import { DEMONSTRATION } from './ids';

const { company, workers } = DEMONSTRATION;

export function seedOfficePapers(db: Writer): void {
  const ofIon = { companyId: company, workerId: workers.ion };
  db.insert('announcements', {
    companyId: company,
    title: 'Echipament de protecție nou',
    body: 'Căștile și mănușile noi se ridică de la magazia șantierului, începând de luni.',
  });
  db.insert('expiringDocuments', {
    ...ofIon,
    title: 'Instruire lucru la înălțime',
    source: 'workerTraining',
    status: 'expiring',
  });
}
