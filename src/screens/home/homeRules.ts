/*
 * Holds small pure rules for the home screen: the greeting, the name of the shift's site and two
 * counts. They take their data and the time as arguments and read no store, so the caller decides
 * when to compute them anew.
 */
import { copy } from '@/i18n/copy';
import type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';
import type { BootstrapProject, BootstrapTask, ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { trimmedOrNull } from '@/utils/plainData';

const MOST_COUNTED_TASKS = 5;

/** By the phone's own clock. */
export function greetingFor(name: string | null | undefined, now: number): string {
  // Hours 0 to 11 are morning, 12 to 17 day, and 18 to 23 evening.
  const hour = new Date(now).getHours();
  const greeting = copy(hour < 12 ? 'Bună dimineața' : hour < 18 ? 'Bună ziua' : 'Bună seara');
  // "Ion Popescu" gives "Ion". A missing or blank name ends up undefined or empty, and both fall
  // back to "Coleg".
  return `${greeting}, ${name?.trim().split(' ')[0] || copy('Coleg')}`;
}

export function shiftProjectName(
  session: ActiveSession | null,
  projects: readonly BootstrapProject[],
  todayEntry: ServerTimeEntry | null,
): string | null {
  const listed = projects.find(({ _id }) => _id === session?.projectId);
  // The first usable name wins: the session's own, then that of the listed project with the
  // session's id, then the one on today's entry.
  return trimmedOrNull(session?.projectName) ?? trimmedOrNull(listed?.name) ?? trimmedOrNull(todayEntry?.projectName);
}

export function countOpenTasks(tasks: readonly BootstrapTask[]): number {
  const open = tasks.filter(({ status }) => status === 'pending' || status === 'in_progress');
  return Math.min(MOST_COUNTED_TASKS, open.length);
}

export function countProjectsUnderWay(projects: readonly BootstrapProject[]): number {
  return projects.filter(({ status }) => status === 'in_executie').length;
}
