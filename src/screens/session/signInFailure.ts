export const NO_CONNECTION_TEXT = 'Nu s-a putut conecta la server. Verifică internetul și încearcă din nou.';

export const isConnectionFailure = (message: string) => /network|fetch|timeout|connection/i.test(message);

const RULES: readonly { fits: (message: string) => boolean; text?: string }[] = [
  {
    fits: (message) => message === 'Credențiale invalide',
    text: 'Verifică email-ul și parola sau deschide linkul primit de la firmă.',
  },
  // Says itself how long to wait.
  { fits: (message) => message.startsWith('Prea multe încercări') },
  { fits: isConnectionFailure, text: NO_CONNECTION_TEXT },
  { fits: () => true, text: 'Conectarea nu a reușit. Încearcă din nou sau cere firmei un link de acces.' },
];

/** What an office account is told when signing in has failed; to be looked up when it is shown. */
export function signInFailureText(failure: unknown): string {
  const message = failure instanceof Error ? failure.message : '';
  return RULES.find(({ fits }) => fits(message))!.text ?? message;
}
