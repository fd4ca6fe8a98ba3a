import { useState } from 'react';
import type { DetailMessage } from '@/components/fieldWork/pieces';
import { useEnteredForm } from '@/hooks/useEntered';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import type { Door, SiteMachineCommand, SiteMachineCommandScope } from '@/services/fieldWork/machines/command';
import { siteMachinePendingCommands } from '@/services/fieldWork/machines/pendingCommands';
import { loadMachine, recipientsOf } from '@/services/fieldWork/machines/siteMachines';
import { EnteredDraft } from '@/services/foundation/drafts/enteredDraft';
import { handedIn } from '@/services/foundation/drafts/meant';
import { readStateOf } from '@/services/foundation/readState';
import { officeTime } from '@/utils/time';
import { EMPTY_FORM, isFilledIn, isOfItsDay, newCommand, payloadOf, saysSomething } from './doors';
import { sendCommand } from './sendCommand';

const FORM = 'site_machine';
const subjectOf = (equipmentId: string, door: Door) => `${equipmentId} ${door}`;

export type MachinePanel = ReturnType<typeof useMachinePanel>;

/** For one chief and one machine: the panel is made anew for any other. */
export function useMachinePanel(scope: SiteMachineCommandScope) {
  const { companyId, workerId, equipmentId } = scope;
  const { session } = useWorkerSession();
  const read = useRead(JSON.stringify(session), () => loadMachine(session, equipmentId));
  /** The one last read: it still names the people of a waiting command. */
  const machine = read.answer?.kind === 'ready' ? read.answer.machine : null;
  const kept = useRead('command', () => siteMachinePendingCommands.load({ companyId, workerId, equipmentId }));
  const { answer: pending } = kept;
  const setPending = (command: SiteMachineCommand | null) => kept.amend(() => command);
  const [door, setDoor] = useState<Door | null>(null);
  const typed = useEnteredForm(
    FORM,
    door && subjectOf(equipmentId, door),
    EMPTY_FORM,
    saysSomething,
    machine?.projectId,
  );
  // One who has left the site since can receive it no more.
  const recipient = machine && recipientsOf(machine).find(({ workerId: id }) => id === typed.value.toWorkerId);
  const form = { ...typed.value, toWorkerId: recipient?.workerId ?? null };
  const meant = isOfItsDay(door) ? typed.meant : undefined;
  // The machine may have moved since: what was entered stays with the site where it was.
  const site = meant?.projectId ?? machine?.projectId;
  const [showsMore, setShowsMore] = useState(false);
  const [message, setMessage] = useState<DetailMessage | null>(null);
  const [isRefused, setRefused] = useState(false);
  const { isBusy, run } = useOneAtATime();

  const send = (command: SiteMachineCommand) =>
    run(async () => {
      setMessage(null);
      setRefused(false);
      const outcome = await sendCommand({ command, isKept: command === pending, session, show: setPending });
      if (!outcome) return;
      setMessage(outcome.message);
      if (outcome.hasLostAccess) read.amend(() => ({ kind: 'forbidden' }));
      if (outcome.isFinished) return finish(command);
      if (!outcome.isRefused) return;
      // What he wrote is in its form. Where that does not open any more, it stays in sight until he gives it up.
      const hasForm = !outcome.hasLostAccess && (await read.refresh())?.kind === 'ready';
      if (!hasForm || !(await letGo(command))) return setRefused(true);
      setPending(null);
      setDoor(command.door === 'keep' ? null : command.door);
    });

  /** Answers whether the phone could. */
  const letGo = (command: SiteMachineCommand) =>
    siteMachinePendingCommands.giveUp(command, command).then(
      () => true,
      () => false,
    );

  function finish({ door: finished }: SiteMachineCommand): void {
    setPending(null);
    void read.refresh();
    setDoor(null);
    // Also of a command that was begun before the application ended: its form is not open.
    EnteredDraft.of({ companyId, workerId, form: FORM, subject: subjectOf(equipmentId, finished) }).clear();
    setShowsMore(false);
  }

  function submit(chosen: Door): void {
    if (!machine || !site || pending !== null || !isFilledIn(chosen, form)) return;
    const payload = payloadOf(chosen, form, machine, meant ? handedIn(meant).at : officeTime.now());
    if (payload) void send(newCommand(scope, site, chosen, payload));
    else setMessage({ kind: 'error', text: 'Scrie ore între 0 și 24 și/sau litri de combustibil.' });
  }

  return {
    /** What may have changed since is not offered for the next command. */
    state: read.error === undefined ? read.state : readStateOf({ ...read, answer: undefined }),
    machine,
    readAgain: () => run(read.refresh),
    tasks: typed.tasks,
    pending,
    kept,
    isRefused,
    giveUp: (command: SiteMachineCommand) => run(async () => (await letGo(command)) && finish(command)),
    send,
    submit,
    door,
    form,
    meant,
    makeTodays: () => typed.makeTodays({ taskId: null }),
    showsMore,
    setShowsMore,
    message,
    isBusy,
    edit: typed.edit,
    /** Null closes the form. */
    open(chosen: Door | null): void {
      if (isBusy) return;
      setMessage(null);
      if (chosen === 'keep') submit(chosen);
      else setDoor(chosen);
    },
  };
}
