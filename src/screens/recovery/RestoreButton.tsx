import { Button, type ButtonProps } from '@/components/Button';
import { useSheetScroll } from '@/components/WorkerSheet';
import { useMobileCopy } from '@/i18n';
import type { RecoveryRestore } from './useRecoveryRestore';

export interface RestoreButtonProps extends Pick<ButtonProps, 'testID' | 'icon'> {
  restore: RecoveryRestore;
  /** Looked up here. */
  label: string;
  primary?: boolean;
  onPress: () => void;
}

/** Rests while a request runs: they go one at a time. */
export function RestoreButton({ restore, label, primary = false, onPress, ...props }: RestoreButtonProps) {
  const { copy } = useMobileCopy();
  const scrollTo = useSheetScroll();
  return (
    <Button
      {...props}
      variant={primary ? 'primary' : 'outline'}
      label={copy(label)}
      aria-busy={restore.isDisabled}
      isDisabled={restore.isDisabled}
      onPress={() => {
        // What becomes of it is said at the top.
        scrollTo(0);
        onPress();
      }}
    />
  );
}
