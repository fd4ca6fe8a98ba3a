/** The link is good, but not for the worker who is signed in. */
export const OTHER_WORKER = 'other_worker_signed_in';

/** Why the server refused a link, for the worker to read. */
export const SIGN_IN_REFUSALS: Readonly<Record<string, string>> = {
  invalid_token: 'Linkul de acces este invalid.',
  token_expired: 'Linkul de acces a expirat. Cere unul nou.',
  token_already_used: 'Linkul a fost deja folosit. Cere unul nou.',
  worker_not_found: 'Contul de muncitor nu a fost găsit',
  worker_inactive: 'Contul de muncitor este dezactivat',
  company_not_found: 'Compania nu a fost găsită',
  missing_token: 'Token lipsă',
  [OTHER_WORKER]: 'Linkul este al altui muncitor.',
};

/** Stands for the address of a worker who has none. */
export function placeholderEmail(workerId: string): string {
  return `worker-${workerId}@orvanta.ro`;
}
