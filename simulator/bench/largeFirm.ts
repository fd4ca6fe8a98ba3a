/*
 * Fills the demonstration's backend until it has the size of a given firm. People and sites come
 * first, as the open requests are then spread over all the sites there are. After them come the
 * chief's open tasks and a history with a finished task, a finished request and an announcement
 * for each past day. Tasks and requests go through the backend's own rules, which are given an
 * earlier `now` to place them in the past.
 */
import { changeRequest, createRequest } from '../backend/rules/materials/requests';
import { changeTask, checklistOf, createTask } from '../backend/rules/tasks/task';
import type { Writer } from '../backend/store';
import { DEMONSTRATION } from '../start';

const { company: companyId, workers, sites } = DEMONSTRATION;
const DAY = 86_400_000;
const OPEN_TASKS = 10;
const REQUESTS_A_SITE = 10;

export interface Firm {
  people: number;
  sites: number;
  /** Each has brought the chief a task, a delivery and an announcement, all of them over. */
  days: number;
}

/**
 * Counts from 1, so `many(3)` is 1, 2, 3. A negative count gives an empty list: a firm smaller
 * than the demonstration adds nobody, and nothing is removed.
 */
const many = (count: number) => Array.from({ length: count }, (_, index) => index + 1);

function ask(db: Writer, now: number, projectId: string, workerId: string) {
  const items = [{ materialName: 'Adeziv', unit: 'sac', quantityMilli: 5000 }];
  return createRequest({ db, now }, { companyId, projectId, workerId, urgency: 'normal', createdAt: now, items });
}

/** Makes of the demonstration a firm of that size. Vasile leads all of its sites, and has his hours on two; most people work on one. */
export function growFirm(db: Writer, now: number, firm: Firm): void {
  // The copied record goes without its id and creation time, so that each insert makes a record of
  // its own.
  const { _id: _w, _creationTime: _wt, ...person } = db.get('workers', workers.ion)!;
  const { _id: _p, _creationTime: _pt, ...site } = db.get('projects', sites.aviatiei)!;
  const shift = { companyId, weekdays: [1, 2, 3, 4, 5], startTime: '07:30', endTime: '16:00' };
  for (const number of many(firm.people - db.all('workers').length)) {
    const workerId = db.insert('workers', { ...person, name: `Gheorghe Constantinescu ${number}` })._id;
    db.insert('assignments', { ...shift, workerId, projectId: sites.aviatiei });
  }
  for (const number of many(firm.sites - db.all('projects').length)) {
    const projectId = db.insert('projects', { ...site, name: `Bloc de locuințe ${number}` })._id;
    // The empty weekdays stand after the spread and replace the five in `shift`.
    db.insert('assignments', { ...shift, weekdays: [], workerId: workers.vasile, projectId });
  }
  // Read after the new sites are in, so they get requests too: 60 sites make 600.
  for (const { _id } of db.all('projects')) {
    for (const _ of many(REQUESTS_A_SITE)) ask(db, now, _id, workers.ion);
  }

  const steps = many(5).map((number) => ({ text: `Pasul ${number}`, required: true }));
  const work = { companyId, projectId: sites.aviatiei, workerId: workers.vasile, title: 'Zidărie la etajul 2' };
  const give = (at: number) => createTask({ db, now: at }, { ...work, checklist: checklistOf('Pași', steps) });
  for (const _ of many(OPEN_TASKS)) give(now);
  for (const age of many(firm.days)) {
    // An age of 1 is yesterday; the largest age is the oldest day.
    const then = now - age * DAY;
    // Creating and completing use the same past time, so the item is over on the day it came.
    const context = { db, now: then };
    changeTask(context, give(then), { status: 'completed' });
    changeRequest(context, ask(db, then, sites.aviatiei, workers.vasile), { status: 'completed' });
    const announcement = { companyId, title: 'Program de lucru', body: 'Luni începem cu o oră mai devreme.' };
    db.insert('announcements', { ...announcement, _creationTime: then } as never);
  }
}
