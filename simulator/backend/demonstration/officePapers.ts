import type { Writer } from '../store';
import { DEMONSTRATION } from './ids';

const DAY = 86_400_000;
const { company, sites, workers } = DEMONSTRATION;

export function seedOfficePapers(db: Writer, now: number): void {
  const ofIon = { companyId: company, workerId: workers.ion };
  const projectId = sites.aviatiei;
  db.insert('tasks', {
    ...ofIon,
    projectId,
    title: 'Montează cofrajul la etajul 2',
    status: 'in_progress',
    dueDate: now + DAY,
  });
  db.insert('tasks', {
    ...ofIon,
    projectId,
    title: 'Verifică schela de pe latura de nord',
    status: 'pending',
    dueDate: now + 2 * DAY,
  });
  db.insert('announcements', {
    companyId: company,
    title: 'Echipament de protecție nou',
    body: 'Căștile și mănușile noi se ridică de la magazia șantierului, începând de luni.',
  });
  db.insert('materialRequests', {
    ...ofIon,
    status: 'approved',
    items: [{ materialName: 'Ciment 42,5 R', quantity: 20, unit: 'sac' }],
  });
  db.insert('expiringDocuments', {
    ...ofIon,
    title: 'Instruire lucru la înălțime',
    source: 'workerTraining',
    status: 'expiring',
  });
}
