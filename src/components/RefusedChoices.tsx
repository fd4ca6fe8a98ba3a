import { useMobileCopy } from '@/i18n';
import { alertService } from '@/services/feedback/alertService';
import { giveUpRefused, reopenRefused } from '@/services/refusals';
import { Button } from './Button';
import { GiveUpLink } from './GiveUpLink';
import { openScreen } from './openScreen';

interface RefusedChoicesProps {
  id: string;
  /** As the worker knows it from the others. Translated. */
  what: string;
  /** Its form may be somebody else's by now. */
  canCorrect?: boolean;
  /** For a form that does not stand on a page. */
  onReopened?(form: string): void;
}

const tellFailure = () =>
  void alertService.show({ title: 'Eroare', message: 'Nu s-a putut salva pe telefon. Încearcă din nou.' });

// Its form may be on this very page.
const show = (form: string) => openScreen(form, 'navigate');

/** What the office has refused opens in the form that it came from, or goes. */
export function RefusedChoices({ id, what, canCorrect = true, onReopened = show }: RefusedChoicesProps) {
  const { copy } = useMobileCopy();
  const reopen = () => reopenRefused(id).then((form) => void (form && onReopened(form)), tellFailure);
  return (
    <>
      {canCorrect && (
        <Button variant="outline" label={copy('Corectează și trimite din nou')} onPress={() => void reopen()} />
      )}
      <GiveUpLink what={what} onGiveUp={() => void giveUpRefused(id).catch(tellFailure)} />
    </>
  );
}
