/** What the kiosk can tell a worker in so many words. */
export const KIOSK_ERRORS = {
  noPin: 'Muncitorul nu are PIN configurat',
  wrongPin: 'PIN invalid',
  pinForm: 'PIN-ul trebuie să aibă 4-6 cifre',
  inProgress: 'Procesare în curs pentru acest muncitor. Vă rugăm așteptați.',
  handOff: 'Eroare la salvarea pontajului. Reîncercați.',
  sessionStore: 'Eroare la salvarea sesiunii. Reîncercați.',
  noProject: 'Kiosk-ul nu are un proiect configurat',
  noRoom: 'Memoria telefonului e plină. Șterge ceva și încearcă din nou.',
  cardRead: 'Eroare la citirea cardului',
  authentication: 'Eroare la autentificare',
} as const;

export const LOCKED_OUT = 'Prea multe încercări. Reîncercați în {{seconds}} secunde.';

export const lockedOutError = (seconds: number) => LOCKED_OUT.replace('{{seconds}}', String(seconds));

/** Null for any other error. */
export function secondsOfLockOut(error: string): number | null {
  // Takes the first run of digits. Without one, Number(undefined) is NaN and the answer is null.
  const seconds = Number(/\d+/.exec(error)?.[0]);
  // Digits alone prove nothing: `pinForm` yields 4 from its "4-6", but lockedOutError(4) is a
  // different sentence, so the answer is null. Only whole, non-negative seconds survive the round
  // trip; 2.5 would be read as 2 and not match.
  return Number.isFinite(seconds) && error === lockedOutError(seconds) ? seconds : null;
}

export const failure = (error: string) => ({ success: false, error });
