import type { DetailMessage } from '@/components/fieldWork/pieces';
import { isSiteMachineConfirmation, type SiteMachineCommand } from '@/services/fieldWork/machines/command';
import { siteMachinePendingCommands } from '@/services/fieldWork/machines/pendingCommands';
import { callDoor } from '@/services/fieldWork/machines/siteMachines';
import { errorWords, tellsOfLostAccess } from '@/services/fieldWork/machines/wording';
import { readCallFailure, wasUnheard } from '@/services/foundation/callFailure';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import type { CapturedSession } from '@/store/signedIn';
import { DOORS } from './doors';

interface Sending {
  command: SiteMachineCommand;
  /** It is on the phone already. */
  isKept: boolean;
  session: CapturedSession;
  /** Hears of the command whenever it has come a step further. */
  show(pending: SiteMachineCommand): void;
}

interface Outcome {
  message: DetailMessage;
  isFinished?: boolean;
  hasLostAccess?: boolean;
  /** The server has judged the command itself, and knows of no earlier sending of it. */
  isRefused?: boolean;
}

const failed = (text: string): Outcome => ({ message: { kind: 'error', text } });
const done = (text: string): Outcome => ({ message: { kind: 'success', text } });

/** Keeps, sends and finishes a command, from wherever it stands. Null: it stopped, and there is nothing to say. */
export async function sendCommand({ command, isKept, session, show }: Sending): Promise<Outcome | null> {
  const pending = isKept ? command : await siteMachinePendingCommands.prepare(command, command).catch(() => null);
  if (!pending)
    return failed('Cererea nu a fost trimisă. Reîncearcă salvarea pe telefon; datele introduse rămân aici.');
  show(pending);
  // Another screen of this machine came first.
  if (pending.operationId !== command.operationId) return null;

  let { confirmation } = pending;
  if (!confirmation) {
    if (!(await phoneIsOnline())) {
      return failed('Fără internet. Cererea originală este păstrată; o poți reîncerca când revine conexiunea.');
    }
    try {
      const answer = await callDoor(session, pending);
      if (!isSiteMachineConfirmation(answer)) throw new Error('site_machine_confirmation_missing');
      confirmation = { id: answer.id, replayed: answer.replayed };
    } catch (error) {
      const isRefused = readCallFailure(error).code !== null && !wasUnheard(error);
      return { ...failed(errorWords(error)), hasLostAccess: tellsOfLostAccess(error), isRefused };
    }
    show({ ...pending, confirmation });
  }

  try {
    await siteMachinePendingCommands.acknowledge(pending, pending, confirmation);
  } catch {
    return done('Serverul a confirmat cererea. Mai trebuie finalizată salvarea pe telefon; nu o trimitem din nou.');
  }
  const replayed = 'Cererea originală este confirmată. Starea actuală a utilajului se recitește.';
  return { ...done(confirmation.replayed ? replayed : DOORS[pending.door].finished), isFinished: true };
}
