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
}

const tellFailure = () =>
  void alertService.show({ title: 'Eroare', message: 'Nu s-a putut salva pe telefon. Încearcă din nou.' });

/** What the office has refused opens in the form that it came from, or goes. */
export function RefusedChoices({ id, what, canCorrect = true }: RefusedChoicesProps) {
  const { copy } = useMobileCopy();
  // Its form may be on this very page.
  const reopen = () => reopenRefused(id).then((form) => void (form && openScreen(form, 'navigate')), tellFailure);
  return (
    <>
      {canCorrect && (
        <Button variant="outline" label={copy('Corectează și trimite din nou')} onPress={() => void reopen()} />
      )}
      <GiveUpLink what={what} onGiveUp={() => void giveUpRefused(id).catch(tellFailure)} />
    </>
  );
}
