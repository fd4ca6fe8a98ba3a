import { useState } from 'react';
import { useMobileCopy } from '@/i18n';
import { ConfirmDialog } from './ConfirmDialog';
import { TextLink } from './TextLink';

interface GiveUpLinkProps {
  /** Translated. */
  label: string;
  title: string;
  confirmLabel: string;
  cancelLabel: string;
  onGiveUp: () => void;
}

/** For what the office has refused: with it goes what the worker wrote. */
export function GiveUpLink({ label, title, confirmLabel, cancelLabel, onGiveUp }: GiveUpLinkProps) {
  const { copy } = useMobileCopy();
  const [isAsking, setAsking] = useState(false);
  return (
    <>
      <TextLink tone="amber" label={label} onPress={() => setAsking(true)} />
      <ConfirmDialog
        visible={isAsking}
        destructive
        title={title}
        message={copy('Firma nu a primit-o. Ce ai scris în ea se pierde.')}
        confirmLabel={confirmLabel}
        cancelLabel={cancelLabel}
        onClose={() => setAsking(false)}
        onConfirm={onGiveUp}
      />
    </>
  );
}
