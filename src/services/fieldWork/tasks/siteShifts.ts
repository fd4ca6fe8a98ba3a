import { REPORT_EVENT } from '@/database/mobileAgentV1/states';
import { readShifts } from '@/services/hours/knownShifts';
import {
  listMobileAgentRelease1FieldActions,
  listMobileAgentRelease1FieldSubjects,
  listMobileAgentRelease1TaskEvents,
} from '@/services/mobileAgent/bridge';
import { areHoursRefused } from '@/utils/officeDecision';
import type { PlainRecord } from '@/utils/plainData';
import { workedHours } from '@/utils/workedHours';
import { type TaskHours, UNKNOWN_DAY } from './taskContext';

/**
 * What the phone itself knows of the latest shifts, for the report of a task: how long its worker was on the site, and what he
 * has told there of other tasks, whether the office has it yet or not. Without a site all of them count.
 */
export async function readSiteShifts(taskId: string, projectId?: unknown) {
  const ofOthers = listReportsOfOthers(taskId, projectId).catch(() => []);
  const [shifts, reports] = await Promise.all([readShifts(), ofOthers]);

  function attended(moment: number): number {
    const there = shifts.visitsWith(moment).filter((visit) => !projectId || visit.projectId === projectId);
    const ended = there.filter(({ operationalState }) => operationalState !== 'interrupted');
    const counted = ended.filter((visit) => !visit.hoursExcludedFromTotals && !areHoursRefused(visit));
    return Math.round(counted.reduce((sum, visit) => sum + (workedHours(visit) ?? 0), 0) * 60);
  }

  function reported(moment: number): number {
    const ofShift = reports.filter(({ at }) => shifts.dayOf(at) === shifts.dayOf(moment));
    // A task that was sent back is reported anew.
    const byTask = new Map(ofShift.map(({ task, minutes }) => [task, minutes]));
    return [...byTask.values()].reduce((sum, minutes) => sum + minutes, 0);
  }

  return {
    ...shifts,
    reported,
    /** Of the present shift the office tells them, of an earlier one the visits. */
    hoursOf(moment: number, ofToday: TaskHours | null): TaskHours | null {
      const told = shifts.isPresent(moment) ? ofToday : { ...UNKNOWN_DAY, proposedMinutes: attended(moment) };
      const minutes = reported(moment);
      if (!told || minutes === 0) return told;
      const left = Math.max(0, (told.pontajMinutes ?? told.proposedMinutes ?? 0) - minutes);
      return { ...told, proposedMinutes: Math.min(told.proposedMinutes ?? left, left) };
    },
  };
}

async function listReportsOfOthers(taskId: string, projectId: unknown) {
  const [actions, events, tasks] = await Promise.all([
    listMobileAgentRelease1FieldActions('task_event'),
    listMobileAgentRelease1TaskEvents(),
    listMobileAgentRelease1FieldSubjects({ subjectType: 'task', includeDeleted: true }),
  ]);
  const there = new Set(tasks.flatMap(({ subject }) => (subject.projectId === projectId ? subject.subjectId : [])));
  return [
    ...actions.map((action) => ({ ...action, task: action.subject.subjectId, type: action.payload.eventType })),
    ...events.map((event) => ({ ...event, task: event.taskId, type: event.eventType })),
  ]
    .filter(({ task, type }) => type === REPORT_EVENT && task !== taskId && (!projectId || there.has(task)))
    .filter(({ state, payload }) => state !== 'dead_letter' || payload.source === 'canonical_confirmed')
    .sort((one, other) => one.createdAt - other.createdAt)
    .map(({ task, occurredAt, payload }) => ({ task, at: occurredAt, minutes: minutesIn(payload) }));
}

const minutesIn = ({ workMinutes, actualHours }: PlainRecord) =>
  Number(workMinutes ?? Math.round(Number(actualHours ?? 0) * 60));
