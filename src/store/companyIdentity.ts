import { cleanName } from './auth/companyName';
import type { AuthUser } from './auth/types';

const collapse = (text: string) => text.trim().replace(/\s+/g, ' ');

/** The name without the Romanian forms of a company around it, "S.C." and "S.R.L.". */
export function companyDisplayLabel(name?: string | null): string {
  const whole = collapse(name ?? '');
  const label = whole.replace(/^s\.?\s*c\.?(?:\s+|$)/i, '').replace(/(?:^|\s+)s\.?\s*r\.?\s*l\.?$/i, '');
  return label.trim() || whole;
}

export function companyInitials(name?: string | null): string {
  const words = companyDisplayLabel(name).match(/[\p{L}\p{N}]+/gu) ?? [];
  return words
    .slice(0, 2)
    .map((word) => String.fromCodePoint(word.codePointAt(0)!).toLocaleUpperCase('ro-RO'))
    .join('');
}

/** The name under which the application presents itself: the worker's company, else the given one. */
export function appDisplayName(
  user: Pick<AuthUser, 'companyId' | 'companyName'> | null | undefined,
  otherwise: string,
): string {
  return companyDisplayLabel((user?.companyId && cleanName(user.companyName)) || otherwise);
}
