import { useMobileCopy } from '@/i18n';
import { alertService } from '@/services/feedback/alertService';
import { giveUpRefused, reopenRefused } from '@/services/refusals';
import { AskFirstLink } from './AskFirstLink';
import { Button } from './Button';
import { openScreen } from './openScreen';

interface RefusedChoicesProps {
  /** As the worker knows it from the others. Translated. */
  what: string;
  /** Missing where its form is somebody else's by now. */
  onCorrect?(): void;
  onGiveUp(): void;
}

/** What the office has refused is corrected, or goes, and with it what the worker wrote. */
export function RefusedChoices({ what, onCorrect, onGiveUp }: RefusedChoicesProps) {
  const { copy } = useMobileCopy();
  const label = copy('Scoate de pe telefon');
  return (
    <>
      {onCorrect && <Button variant="outline" label={copy('Corectează și trimite din nou')} onPress={onCorrect} />}
      <AskFirstLink
        cancelLabel={copy('Păstrează')}
        confirmLabel={copy('Da, șterge')}
        link={{ label, accessibilityLabel: `${label}: ${what}`, tone: 'amber' }}
        message={`${what}\n\n${copy('Firma nu a primit nimic din asta. Ce ai scris se pierde.')}`}
        onConfirm={onGiveUp}
        title={copy('Renunți la ce ai scris?')}
      />
    </>
  );
}

const tellFailure = () =>
  void alertService.show({ title: 'Eroare', message: 'Nu s-a putut salva pe telefon. Încearcă din nou.' });

// Its form may be on this very page.
const show = (form: string) => openScreen(form, 'navigate');

/** Of an entry in an outbox: it opens in the form that it came from. */
export function choicesOf(id: string, canCorrect = true, onReopened: (form: string) => void = show) {
  const reopen = () => void reopenRefused(id).then((form) => void (form && onReopened(form)), tellFailure);
  return {
    onCorrect: canCorrect ? reopen : undefined,
    onGiveUp: () => void giveUpRefused(id).catch(tellFailure),
  };
}
