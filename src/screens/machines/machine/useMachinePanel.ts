import { useCallback, useEffect, useState } from 'react';
import type { DetailMessage } from '@/components/fieldWork/pieces';
import { useOneAtATime } from '@/hooks/fieldWork/useOneAtATime';
import { TASK_CHOICES_SHOWN, useSiteTaskChoices } from '@/hooks/fieldWork/useSiteTaskChoices';
import { useEnteredForm } from '@/hooks/useEntered';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import type { Door, SiteMachineCommand, SiteMachineCommandScope } from '@/services/fieldWork/machines/command';
import { siteMachinePendingCommands } from '@/services/fieldWork/machines/pendingCommands';
import { EnteredDraft } from '@/services/foundation/drafts/enteredDraft';
import { handedIn } from '@/services/foundation/drafts/meant';
import { officeTime } from '@/utils/time';
import { EMPTY_FORM, isFilledIn, isOfItsDay, newCommand, payloadOf, saysSomething } from './doors';
import { sendCommand } from './sendCommand';
import { useMachineRead } from './useMachineRead';

const FORM = 'site_machine';
const subjectOf = (equipmentId: string, door: Door) => `${equipmentId} ${door}`;

export type MachinePanel = ReturnType<typeof useMachinePanel>;

/** For one chief and one machine: the panel is made anew for any other. */
export function useMachinePanel(scope: SiteMachineCommandScope) {
  const { companyId, workerId, equipmentId } = scope;
  const { session } = useWorkerSession();
  const read = useMachineRead(equipmentId, session);
  const { machine } = read;
  const [pending, setPending] = useState<SiteMachineCommand | null | 'loading' | 'error'>('loading');
  const [door, setDoor] = useState<Door | null>(null);
  const typed = useEnteredForm(
    FORM,
    door && subjectOf(equipmentId, door),
    EMPTY_FORM,
    saysSomething,
    machine?.projectId,
  );
  const { value: form } = typed;
  const meant = isOfItsDay(door) ? typed.meant : undefined;
  // The machine may have moved since: what was entered stays with the site where it was.
  const site = meant?.projectId ?? machine?.projectId;
  const tasks = useSiteTaskChoices(site).tasks.slice(0, TASK_CHOICES_SHOWN);
  const [showsMore, setShowsMore] = useState(false);
  const [message, setMessage] = useState<DetailMessage | null>(null);
  const { isBusy, run } = useOneAtATime();

  const readPending = useCallback(() => {
    setPending('loading');
    siteMachinePendingCommands.load({ companyId, workerId, equipmentId }).then(setPending, () => setPending('error'));
  }, [companyId, workerId, equipmentId]);
  useEffect(readPending, [readPending]);

  const send = (command: SiteMachineCommand) =>
    run(async () => {
      setMessage(null);
      const outcome = await sendCommand({ command, isKept: command === pending, session, show: setPending });
      if (!outcome) return;
      setMessage(outcome.message);
      if (outcome.hasLostAccess) read.forbid();
      if (!outcome.isFinished && !outcome.isRefused) return;
      setPending(null);
      void read.reload();
      if (outcome.isRefused) return setDoor(command.door === 'keep' ? null : command.door);
      setDoor(null);
      // Also of a command that was begun before the application ended: its form is not open.
      EnteredDraft.of({ companyId, workerId, form: FORM, subject: subjectOf(equipmentId, command.door) }).clear();
      setShowsMore(false);
    });

  function submit(chosen: Door): void {
    if (!machine || !site || pending !== null || !isFilledIn(chosen, form)) return;
    const payload = payloadOf(chosen, form, machine, meant ? handedIn(meant).at : officeTime.now());
    if (payload) void send(newCommand(scope, site, chosen, payload));
    else setMessage({ kind: 'error', text: 'Scrie ore între 0 și 24 și/sau litri de combustibil.' });
  }

  return {
    read,
    tasks,
    pending,
    readPending,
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
