import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import { closeEntry, openEntry } from './rules/entries';
import { fingerprintOf } from './rules/fingerprint';
import { shiftsOfDay } from './rules/schedule';
import type { NoticeSection, Tables } from './schema';
import type { Writer } from './store';

/** The ids of the demonstration company, its sites and its people. */
export const DEMONSTRATION = {
  company: 'company_casa_temeinica',
  sites: { aviatiei: 'site_bloc_aviatiei', titan: 'site_scoala_titan' },
  workers: {
    ion: 'worker_ion_popescu',
    andrei: 'worker_andrei_dumitru',
    vasile: 'worker_vasile_munteanu',
    elena: 'worker_elena_stanciu',
  },
} as const;

const DAY = 86_400_000;
const PAST_DAYS = 14;
const { company, sites, workers } = DEMONSTRATION;
const WORKDAYS = [1, 2, 3, 4, 5];

const people: Record<string, Omit<Tables['workers'], 'companyId' | 'isActive'>> = {
  [workers.ion]: {
    name: 'Ion Popescu',
    role: 'muncitor',
    phone: '+40700000001',
    hourlyRate: 32,
    attendanceMode: 'full_auto',
  },
  [workers.andrei]: {
    name: 'Andrei Dumitru',
    role: 'muncitor',
    phone: '+40700000002',
    hourlyRate: 34,
    attendanceMode: 'scheduled_auto',
  },
  [workers.vasile]: {
    name: 'Vasile Munteanu',
    role: 'sef_santier',
    phone: '+40700000003',
    email: 'vasile.munteanu@casa-temeinica.example',
    hourlyRate: 48,
    attendanceMode: 'semi_auto',
  },
  [workers.elena]: {
    name: 'Elena Stanciu',
    role: 'manager',
    phone: '+40700000004',
    email: 'elena.stanciu@casa-temeinica.example',
    hourlyRate: 60,
    attendanceMode: 'manual',
  },
};

const places: Record<string, Omit<Tables['projects'], 'companyId'>> = {
  [sites.aviatiei]: {
    name: 'Bloc de locuințe Aviației',
    clientName: 'Rezidențial Nord SRL',
    address: 'Bulevardul Aerogării 12, București',
    status: 'active',
    progress: 45,
    budget: 2_400_000,
    spent: 1_050_000,
    geofenceEnabled: true,
    autoCheckInMode: 'all',
    location: { lat: 44.4872, lng: 26.1006, radius: 150, geofenceType: 'circle' },
  },
  [sites.titan]: {
    name: 'Reabilitare școală Titan',
    clientName: 'Primăria Sectorului 3',
    address: 'Strada Liviu Rebreanu 8, București',
    status: 'active',
    progress: 20,
    budget: 980_000,
    spent: 160_000,
    geofenceEnabled: true,
    autoCheckInMode: 'all',
    location: {
      lat: 44.4186,
      lng: 26.1632,
      radius: 120,
      geofenceType: 'polygon',
      polygon: [
        { lat: 44.4193, lng: 26.1621 },
        { lat: 44.4194, lng: 26.1642 },
        { lat: 44.4179, lng: 26.1644 },
        { lat: 44.4178, lng: 26.1622 },
      ],
      wakeCircle: { lat: 44.4186, lng: 26.1632, radius: 250 },
    },
  },
};

const shifts: Omit<Tables['assignments'], 'companyId'>[] = [
  { workerId: workers.ion, projectId: sites.aviatiei, weekdays: WORKDAYS, startTime: '08:00', endTime: '17:00' },
  {
    workerId: workers.andrei,
    projectId: sites.titan,
    weekdays: [...WORKDAYS, 6],
    startTime: '07:00',
    endTime: '15:30',
  },
  { workerId: workers.vasile, projectId: sites.aviatiei, weekdays: WORKDAYS, startTime: '07:30', endTime: '12:00' },
  { workerId: workers.vasile, projectId: sites.titan, weekdays: WORKDAYS, startTime: '13:00', endTime: '16:30' },
];

const noticeSections: NoticeSection[] = [
  {
    id: 'scop',
    title: 'De ce folosim pontajul pe telefon',
    paragraphs: [
      'Casa Temeinică SRL ține evidența orelor de muncă. Telefonul înregistrează când ajungi pe șantier și când pleci.',
      'Datele servesc numai la pontaj și la salariu.',
    ],
  },
  {
    id: 'date',
    title: 'Ce date folosim',
    paragraphs: ['Folosim numai datele de mai jos și numai în programul publicat de firmă.'],
    rows: [
      ['Locația', 'dacă te afli pe șantier, în timpul programului'],
      ['Orele', 'începutul și sfârșitul fiecărei zile de muncă'],
      ['Telefonul', 'modelul și versiunea aplicației'],
    ],
  },
  {
    id: 'drepturi',
    title: 'Drepturile tale',
    paragraphs: ['Poți alege să nu folosești aplicația. Șeful de echipă te trece atunci în pontaj.'],
    bullets: [
      'Poți cere oricând o copie a datelor tale.',
      'Poți cere corectarea unei ore greșite.',
      'Îți poți retrage acordul pentru locație în aplicație.',
    ],
  },
];

/** Gives an empty backend one firm to work with. */
export function seedDemonstration(db: Writer, now: number): void {
  if (db.first('companies')) return;
  const companyId = company;
  db.insert('companies', { name: 'Casa Temeinică SRL', usesWorkerNotice: true, versionGate: null }, company);
  for (const [id, place] of Object.entries(places)) db.insert('projects', { companyId, ...place }, id);
  for (const [id, person] of Object.entries(people)) db.insert('workers', { companyId, isActive: true, ...person }, id);
  for (const shift of shifts) db.insert('assignments', { companyId, ...shift });

  const title = 'Informare privind pontajul pe telefon';
  db.insert('notices', {
    companyId,
    version: 1,
    title,
    sections: noticeSections,
    textSha256: fingerprintOf([title, noticeSections]),
    inForceFrom: now - 30 * DAY,
  });
  seedPastWork(db, now);
  seedOfficePapers(db, now);
}

/** Two weeks of finished, approved visits, each a few minutes beside the schedule. */
function seedPastWork(db: Writer, now: number): void {
  const today = toRomaniaDateKey(now);
  for (let daysAgo = PAST_DAYS; daysAgo > 0; daysAgo -= 1) {
    for (const worker of db.all('workers')) {
      for (const { assignment, startsAt, endsAt } of shiftsOfDay(db, worker._id, addDaysToKey(today, -daysAgo))) {
        const project = db.get('projects', assignment.projectId)!;
        const operationId = `past:${assignment._id}:${startsAt}`;
        const minutesLate = (daysAgo * 7 + worker.name.length) % 11;
        const entry = openEntry(db, {
          worker,
          project,
          at: startsAt + (minutesLate - 6) * 60_000,
          source: 'auto',
          operationId,
        });
        closeEntry(db, entry, { at: endsAt + minutesLate * 60_000, operationId: `${operationId}:end` });
        db.patch('timeEntries', entry._id, { payrollStatus: 'approved', approvedAt: endsAt });
      }
    }
  }
}

function seedOfficePapers(db: Writer, now: number): void {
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
