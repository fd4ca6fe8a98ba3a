import { useState } from 'react';
import { ConfirmDialog } from '@/components/ConfirmDialog';
import { useMobileCopy } from '@/i18n';
import { readSignedInWorker } from '@/store/signedIn';
import { formatWorkerTime } from '@/utils/workerDate';
import { SendWaitingButton } from '../session/SendWaitingButton';
import { useWaitingAttendance } from '../session/useWaitingAttendance';

/** Whoever signs out at work is still at work. */
export function SignOutQuestion({ onClose, onConfirm }: { onClose: () => void; onConfirm: () => void }) {
  const { copy } = useMobileCopy();
  const [worker] = useState(readSignedInWorker);
  const waiting = useWaitingAttendance(worker);
  const { visit } = waiting;
  const running =
    visit &&
    copy(
      'Ești încă pontat la {{site}}, din {{time}}. Tura merge mai departe și după ce ieși: o poți încheia pe ecranul de conectare.',
      { site: visit.projectName, time: formatWorkerTime(visit.since) },
    );
  const kept = copy('Pontajele nesincronizate rămân salvate pe telefon și se trimit la următoarea conectare.');
  return (
    <ConfirmDialog
      visible
      destructive
      title={copy('Ieși din cont?')}
      message={[running, kept].filter(Boolean).join('\n\n')}
      confirmLabel={copy('Ies din cont')}
      onClose={onClose}
      onConfirm={onConfirm}
    >
      <SendWaitingButton {...waiting} />
    </ConfirmDialog>
  );
}
