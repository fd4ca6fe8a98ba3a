/*
 * Plays the phone's application in processes of its own, one that dies in its work and one that
 * comes after it. The first wraps two calls to the core so that a counted step kills the process.
 * The second pushes the same outbox with the calls as they are and reports what is left.
 */
import '@simulator/testing/buildSettings';
import { phone } from '@simulator/testing/phone';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { OfflineSyncService } from '../offlineSyncService';
import { visitsInLedger } from './testing';

async function startApplication() {
  await sessionStoreStarted();
  signIn();
  return new OfflineSyncService();
}

/** Dies around one of its calls to the core: an even step is right before a call, an odd one right after its answer. */
export async function materializeAndDie(deadlyStep: number) {
  const engine = await startApplication();
  // One count runs through both wrapped calls: steps 0 and 1 surround the first call, 2 and 3 the
  // second, whichever method it is.
  let step = 0;
  const takeStep = () => {
    if (step === deadlyStep) process.kill(process.pid, 'SIGKILL');
    step += 1;
  };
  for (const name of ['claimPendingAttendanceOutbox', 'ackAttendanceOutboxResult'] as const) {
    const ask = attendanceCoreModule[name] as (request: unknown) => Promise<unknown>;
    const askInSteps = async (request: unknown) => {
      takeStep();
      const answer = await ask(request);
      takeStep();
      return answer;
    };
    Object.assign(attendanceCoreModule, { [name]: askInSteps });
  }
  await engine.pushAttendanceCoreOutbox();
}

export async function startAgain() {
  const engine = await startApplication();
  const { errors } = await engine.pushAttendanceCoreOutbox();
  return { errors, waiting: await phone.attendanceCore.outbox(), visits: await visitsInLedger() };
}
