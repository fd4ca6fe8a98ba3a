/*
 * Seeds tasks in different states across both sites, and a safety issue that already has an owner.
 * Both sites are published first, then tasks are created and moved on through the same worker
 * steps that the rules offer, instead of having their states written by hand. Ids returned by
 * creation link what follows: a step names its task, and one task waits for another.
 */
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import { changeIssue, reportIssue } from '../rules/issues';
import { publishSite } from '../rules/siteSubjects';
import { checklistOf, createTask, type NewTask } from '../rules/tasks/task';
import { takeWorkerStep } from '../rules/tasks/workerSteps';
import type { Writer } from '../store';
import { DEMONSTRATION } from './ids';

const DAY = 86_400_000;
const { company: companyId, sites, workers } = DEMONSTRATION;

export function seedTasks(db: Writer, now: number): void {
  const context = { db, now };
  // Creates a task for a worker at a site and returns its id alone, which is what later steps and
  // waitsForTaskId need.
  const give = (workerId: string, projectId: string, task: Omit<NewTask, 'companyId' | 'workerId' | 'projectId'>) =>
    createTask(context, { companyId, workerId, projectId, ...task })._id;
  // Adds the stored worker to the shared context, as takeWorkerStep acts on behalf of someone. The
  // worker must already be seeded.
  const as = (workerId: string) => ({ ...context, worker: db.get('workers', workerId)! });
  for (const site of Object.values(sites)) publishSite(db, site, now);

  const formwork = give(workers.ion, sites.aviatiei, {
    title: 'Montează cofrajul la etajul 2',
    description: 'Stâlpii S4–S9 și grinda de pe axa C. Betonul vine poimâine dimineață.',
    location: 'Etajul 2, axa C',
    category: 'constructie',
    priority: 'high',
    dueDate: now + DAY,
    estimatedHours: 12,
    requiresPhoto: true,
    checklist: checklistOf('Cofrare stâlpi', [
      { text: 'Panourile sunt curățate și unse', required: true },
      { text: 'Verticalitatea e verificată cu nivela', required: true },
      { text: 'Resturile sunt strânse', required: false },
    ]),
  });
  takeWorkerStep(as(workers.ion), { taskId: formwork, step: 'started' }, 'online');
  // This one has to come after the formwork task, whose id it waits for; that task is started but
  // not completed. The planned start is tomorrow by the Romanian calendar, and Date.parse reads
  // such a bare date as midnight UTC.
  give(workers.ion, sites.aviatiei, {
    title: 'Verifică schela de pe latura de nord',
    description: 'Ancorele, podinele și balustradele, de jos până sus.',
    category: 'verificare',
    priority: 'medium',
    dueDate: now + 2 * DAY,
    plannedStartDay: Date.parse(addDaysToKey(toRomaniaDateKey(now), 1)),
    plannedDays: 2,
    hazards: ['cădere de la înălțime'],
    requiredEip: ['cască', 'ham de siguranță'],
    waitsForTaskId: formwork,
  });
  // Stays as created, with no step taken, and is due at the very moment of seeding.
  give(workers.andrei, sites.titan, {
    title: 'Gletuiește sala de clasă 12',
    category: 'finisaje',
    priority: 'medium',
    dueDate: now,
  });

  const wall = give(workers.mihai, sites.aviatiei, {
    title: 'Zidește peretele de la casa scării',
    priority: 'medium',
    dueDate: now,
  });
  takeWorkerStep(as(workers.mihai), { taskId: wall, step: 'started' }, 'online');
  // Yesterday's work: what he reports today has hours of its own.
  const report = { note: 'Gata până la buiandrug.', workMinutes: 390, evidenceIds: [], occurredAt: now - DAY };
  // Submitted after the start step, with 390 minutes, or 6.5 hours, of work and no evidence
  // attached.
  takeWorkerStep(as(workers.mihai), { taskId: wall, step: 'completion_submitted', ...report }, 'online');

  const gap = reportIssue(context, {
    companyId,
    workerId: workers.mihai,
    projectId: sites.aviatiei,
    title: 'Lipsă balustradă la golul liftului',
    description: 'Balustrada provizorie a fost scoasă pentru transportul cărămizii.',
    location: 'Etajul 1',
    category: 'safety',
    severity: 'high',
  });
  // Moves the issue on from a fresh report: Mihai reported it, and Ion now owns it.
  changeIssue(context, gap, { ownerId: workers.ion, status: 'acknowledged' });
}
