import { DEFAULT_APP_NAME } from '@/utils/notifications/installedAppName';
import { cleanName, hasUnsafeCharacters } from './auth/companyName';
import type { AuthUser } from './auth/types';

const LONGEST_APP_NAME = 80;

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

/** The name under which a company's own build is installed; refuses what Android would not show as it stands. */
export function resolveCompanyAppName(value?: string | null): string {
  const name = collapse(value ?? '');
  if (!value || !name) return DEFAULT_APP_NAME;
  // Android takes these for references to its resources.
  if (hasUnsafeCharacters(value) || name.length > LONGEST_APP_NAME || /^[@?]/.test(name)) {
    throw new Error(
      'Company app name must be a single plain-text line of 1–80 characters, not an Android resource reference.',
    );
  }
  return companyDisplayLabel(name);
}
