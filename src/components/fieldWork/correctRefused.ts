import { alertService } from '@/services/feedback/alertService';
import { reopenRefused } from '@/services/fieldWork/corrections';
import { openScreen } from '../openScreen';

const NOT_OPENED = { title: 'Eroare', message: 'Nu s-a putut salva pe telefon. Încearcă din nou.' };

/** Opens what the office has refused in the form that it came from. */
export const correctRefused = (operationId: string): Promise<void> =>
  reopenRefused(operationId).then(
    (form) => void (form && openScreen(form)),
    () => void alertService.show(NOT_OPENED),
  );
