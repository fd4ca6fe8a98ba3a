/*
 * Holds the status of the copy and the restore in one sheet and switches between them with a
 * single flag, which also picks the title. The status content sets the flag, and going back or
 * closing the sheet clears it.
 */
import { useState } from 'react';
import { WorkerSheet } from '@/components/WorkerSheet';
import { useMobileCopy } from '@/i18n';
import { RecoveryRestoreContent } from './RecoveryRestoreContent';
import { RecoveryStatusContent } from './RecoveryStatusContent';

interface RecoveryStatusSheetProps {
  visible: boolean;
  onClose: () => void;
  onOpenHours: () => void;
  onOpenSupport: () => void;
}

/** The copy of a worker's attendance on the server, and the way back from it onto a new phone. */
export function RecoveryStatusSheet({ visible, onClose, ...links }: RecoveryStatusSheetProps) {
  const { copy } = useMobileCopy();
  const [isRestoring, setRestoring] = useState(false);
  // Set while rendering, so React renders again with the new value before it goes on to the
  // children. The next opening thus starts at the status. The test of `isRestoring` keeps this
  // from repeating without end.
  if (!visible && isRestoring) setRestoring(false);
  return (
    <WorkerSheet
      dark
      scrollable
      visible={visible}
      title={copy(isRestoring ? 'Recuperare pe acest telefon' : 'Copie de recuperare')}
      onClose={onClose}
    >
      {isRestoring ? (
        <RecoveryRestoreContent {...links} active={visible} onBack={() => setRestoring(false)} />
      ) : (
        <RecoveryStatusContent {...links} onOpenRestore={() => setRestoring(true)} />
      )}
    </WorkerSheet>
  );
}
