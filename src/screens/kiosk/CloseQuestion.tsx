import { ConfirmDialog } from '@/components/ConfirmDialog';
import { useSyncStatus } from '@/hooks/useSyncStatus';
import { useMobileCopy } from '@/i18n';
import { syncBacklogOf } from './rules';

interface CloseQuestionProps {
  presentCount: number;
  onClose(): void;
  onConfirm(): void;
}

/** Whoever is present cannot leave here afterwards, and what was not sent waits for the manager's return. */
export function CloseQuestion({ presentCount, ...answers }: CloseQuestionProps) {
  const { copy } = useMobileCopy();
  const { total: unsentCount } = syncBacklogOf(useSyncStatus());
  const affected = [
    presentCount > 0 && copy('{{count}} prezenți', { count: presentCount }),
    unsentCount > 0 && copy('{{count}} pontaje nesincronizate', { count: unsentCount }),
  ].filter(Boolean);
  const warning = copy(
    'Doar pentru responsabil: contul lui nu are PIN la acest chioșc. Dacă ieși, contul se deconectează și se intră din nou cu linkul lui. Până atunci nimeni nu se poate ponta aici.',
  );
  return (
    <ConfirmDialog
      {...answers}
      visible
      destructive
      title={copy('Închizi chioșcul?')}
      message={[warning, affected.join(' · ')].filter(Boolean).join('\n\n')}
      confirmLabel={copy('Ies din cont')}
    />
  );
}
