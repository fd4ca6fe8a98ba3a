/*
 * Steps for a phone that is killed in the middle of a scenario, each exported function meant to be
 * run in a process of its own on the same phone folder. prepare sets the scene, runAndDie ends the
 * process at a chosen point, passWithoutApplication lets time go by with the core alone, and
 * startAgain and arrive bring the application back. Those that survive return what lookAround
 * sees, so that states can be compared across processes.
 */
import { phone } from '@simulator/testing/phone';
import { attendanceCore } from '#platform/attendanceCore';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { connectServices } from '@/startup/connectServices';
import { lookAround, MINUTE, run, SITE_A, startAsManager, watchSites } from './testing';

console.log = console.info = console.warn = console.error = () => undefined;

const AT_A = `&projectId=${SITE_A.id}&projectName=Bloc`;
const FAR_AWAY = { latitude: 44.6, longitude: 26.3 };

export async function prepare(isCheckedIn: boolean) {
  phone.position.place(isCheckedIn ? SITE_A : FAR_AWAY);
  await startAsManager();
  await watchSites();
  if (isCheckedIn) await run('attendance_manual_checkin', AT_A);
  return lookAround();
}

/** The phone needs the memory as soon as its core, or the ledger, has been told of what never was. */
export async function runAndDie(scenario: string, member: 'adoptLocalSession' | 'configure' | null) {
  await startAsManager();
  // Set after the start, so that only the scenario meets it. With no member given, this is what
  // ends the process: the delete of a visit from the ledger is never carried out.
  phone.storage.setFaults([
    { store: 'databases', operation: 'write', matching: 'DELETE FROM time_entries_v2 WHERE entry_id', effect: 'die' },
  ]);
  if (member) {
    const tell = attendanceCoreModule[member] as (...given: unknown[]) => Promise<unknown>;
    // The core is really told first, and only then does the process die. The promise that never
    // settles keeps the scenario from taking another step, such as its own clean-up.
    const tellAndDie = async (...given: unknown[]) => {
      await tell(...given);
      process.kill(process.pid, 'SIGKILL');
      await new Promise(() => undefined);
    };
    Object.assign(attendanceCoreModule, { [member]: tellAndDie });
  }
  await run(scenario, AT_A);
}

/** While the application is gone, the worker comes to the site and leaves it, or stays where he is. */
export async function passWithoutApplication(comesAndGoes: boolean) {
  // Only the core is loaded here; services are not connected and nobody signs in.
  attendanceCore.module();
  if (comesAndGoes) phone.position.place(SITE_A);
  await phone.time.advance(5 * MINUTE);
  if (comesAndGoes) phone.position.place(FAR_AWAY);
  await phone.time.advance(15 * MINUTE);
  return lookAround();
}

/**
 * Connecting comes before the sign-in. The state returned is the one to compare with that of
 * prepare.
 */
export async function startAgain() {
  connectServices();
  await startAsManager();
  await offlineSyncService.initialize();
  return lookAround();
}

/**
 * Starts before the worker moves, so leftovers are dealt with before a real visit can begin. The
 * outbox is then taken over explicitly, so the arrival is in the ledger when lookAround reads it.
 */
export async function arrive() {
  await startAgain();
  phone.position.place(SITE_A);
  await phone.time.advance(10 * MINUTE);
  await offlineSyncService.materializeAttendanceCoreOutboxToLocal();
  return lookAround();
}
