import { useState } from 'react';
import { useMobileCopy } from '@/i18n';
import { ConfirmDialog } from './ConfirmDialog';
import { TextLink } from './TextLink';

interface GiveUpLinkProps {
  /** As the worker knows it from the others. Translated. */
  what: string;
  onGiveUp(): void;
}

/** For what the office has refused: with it goes what the worker wrote. */
export function GiveUpLink({ what, onGiveUp }: GiveUpLinkProps) {
  const { copy } = useMobileCopy();
  const [isAsking, setAsking] = useState(false);
  const label = copy('Scoate de pe telefon');
  return (
    <>
      <TextLink tone="amber" label={label} accessibilityLabel={`${label}: ${what}`} onPress={() => setAsking(true)} />
      <ConfirmDialog
        visible={isAsking}
        destructive
        title={copy('Renunți la ce ai scris?')}
        message={`${what}\n\n${copy('Firma nu a primit nimic din asta. Ce ai scris se pierde.')}`}
        confirmLabel={copy('Da, șterge')}
        cancelLabel={copy('Păstrează')}
        onClose={() => setAsking(false)}
        onConfirm={onGiveUp}
      />
    </>
  );
}
