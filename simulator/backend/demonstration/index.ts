/*
 * Seeds an empty store with one building firm: the company, its sites, people and shifts, then a
 * notice about attendance by phone. The constants below leave out companyId, which is added when
 * their rows are inserted. After these base rows, each function exported by features runs with the
 * same db, now and storage, so a new export there joins the seed with no change here. The base
 * rows must come first, because several feature seeds read workers back and assert that they
 * exist.
 */
import { fingerprintOf } from '../rules/fingerprint';
import type { NoticeSection, Tables } from '../schema';
import type { Storage } from '../storage';
import type { Writer } from '../store';
import * as features from './features';
import { DEMONSTRATION } from './ids';

export { DEMONSTRATION };

const DAY = 86_400_000;
const { company, sites, workers } = DEMONSTRATION;
const WORKDAYS = [1, 2, 3, 4, 5];

/**
 * Keyed by row id. Two values steer seedPastWork as well: it skips the role `manager`, and it uses
 * the length of the name to vary arrival times. Ion Popescu has 11 characters, so for yesterday (1
 * * 7 + 11) % 11 gives 7, and a visit on that day opens 7 - 6 = 1 minute after the shift starts.
 */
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
  [workers.mihai]: {
    name: 'Mihai Radu',
    role: 'muncitor',
    phone: '+40700000005',
    hourlyRate: 33,
    attendanceMode: 'manual',
  },
};

/**
 * The two sites cover both geofence types. The polygon site also has a wakeCircle, here on the
 * same centre as its location but wider, 250 against 120.
 */
const places: Record<string, Omit<Tables['projects'], 'companyId'>> = {
  [sites.aviatiei]: {
    name: 'Bloc de locuințe Aviației',
    clientName: 'Rezidențial Nord SRL',
    address: 'Bulevardul Aerogării 12, București',
    status: 'in_executie',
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
    status: 'in_executie',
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

/**
 * Vasile has two shifts on the same weekdays, at different sites and with a gap from 12:00 to
 * 13:00, so code that reads a day's shifts must expect more than one. Ion's weekdays matter to
 * seedPastWork, which takes his seventh latest scheduled day from a span that may be only 14 days
 * long: five weekdays give 10 such days, but three would give 6 and leave it without a leave day.
 */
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
  { workerId: workers.elena, projectId: sites.aviatiei, weekdays: WORKDAYS, startTime: '09:00', endTime: '17:00' },
  {
    workerId: workers.mihai,
    projectId: sites.aviatiei,
    weekdays: [...WORKDAYS, 6],
    startTime: '07:00',
    endTime: '16:00',
  },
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
export function seedDemonstration(db: Writer, now: number, storage: Storage): void {
  // Any stored company stops the whole seed, so a second call adds nothing, and edits to the
  // constants show up only in a store that has no company yet.
  if (db.first('companies')) return;
  const companyId = company;
  db.insert('companies', { name: 'Casa Temeinică SRL', usesWorkerNotice: true, versionGate: null }, company);
  // The key goes in as the row id, which lets shifts and feature seeds refer to sites and workers
  // through DEMONSTRATION without looking them up.
  for (const [id, place] of Object.entries(places)) db.insert('projects', { companyId, ...place }, id);
  for (const [id, person] of Object.entries(people)) db.insert('workers', { companyId, isActive: true, ...person }, id);
  for (const shift of shifts) db.insert('assignments', { companyId, ...shift });

  const title = 'Informare privind pontajul pe telefon';
  // The fingerprint is computed from the same title and sections that are stored, so editing the
  // text changes it without a second edit. The notice took force 30 days before the seeding time.
  db.insert('notices', {
    companyId,
    version: 1,
    title,
    sections: noticeSections,
    textSha256: fingerprintOf([title, noticeSections]),
    inForceFrom: now - 30 * DAY,
  });
  // In no certain order: each feature leans only on what stands above.
  for (const seed of Object.values(features)) seed(db, now, storage);
}
