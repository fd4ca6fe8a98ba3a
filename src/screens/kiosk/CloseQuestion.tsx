import { ConfirmDialog } from '@/components/ConfirmDialog';
import { useSyncStatus } from '@/hooks/useSyncStatus';
import { useMobileCopy } from '@/i18n';
import { endKiosk } from '@/services/kiosk/gate';
import { useAuthStore } from '@/store/authStore';
import { syncBacklogOf } from './rules';

interface CloseQuestionProps {
  presentCount: number;
  /** Its PINs are not there, so the manager cannot leave by his. */
  isUnread?: boolean;
  onClose(): void;
}

async function signOut(): Promise<void> {
  // The note goes last: a process that dies half-way must find the kiosk again, and not its manager's account.
  await useAuthStore.getState().logout({ keepLocalData: true });
  await endKiosk();
}

/** Whoever is present cannot leave here afterwards, and what was not sent waits for the manager's return. */
export function CloseQuestion({ presentCount, isUnread = false, onClose }: CloseQuestionProps) {
  const { copy } = useMobileCopy();
  const { total: unsentCount } = syncBacklogOf(useSyncStatus());
  const affected = [
    presentCount > 0 && copy('{{count}} prezenți', { count: presentCount }),
    unsentCount > 0 && copy('{{count}} pontaje nesincronizate', { count: unsentCount }),
  ].filter(Boolean);
  const reason = isUnread
    ? copy('Doar pentru responsabil: chioșcul nu poate verifica acum niciun PIN.')
    : copy('Doar pentru responsabil: contul lui nu are PIN la acest chioșc.');
  const warning = copy(
    'Dacă ieși din cont, intri din nou în el cu linkul lui. Până atunci nimeni nu se poate ponta aici.',
  );
  return (
    <ConfirmDialog
      visible
      destructive
      title={copy('Închizi chioșcul?')}
      message={[`${reason} ${warning}`, affected.join(' · ')].filter(Boolean).join('\n\n')}
      confirmLabel={copy('Ies din cont')}
      onClose={onClose}
      onConfirm={() => void signOut()}
    />
  );
}
