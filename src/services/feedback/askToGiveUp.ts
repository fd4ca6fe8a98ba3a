import { alertService } from './alertService';

/** Asks the worker who closes a form whether what he has entered there, and not sent, is to go. */
export async function askToGiveUp(isCurrent: () => boolean, giveUp: () => void): Promise<void> {
  const answer = await alertService.show({
    title: 'Închizi fără să trimiți?',
    message: 'Textul introdus nu a fost trimis. Dacă închizi acum, ciorna se șterge.',
    buttons: ['Continuă editarea', 'Șterge ciorna'],
    destructive: true,
  });
  if (answer === 1 && isCurrent()) giveUp();
}
