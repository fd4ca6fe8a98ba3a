import { isRecord } from '@/utils/plainData';
import type { AuthUser } from './types';

/** Control characters, and those that turn the direction of the text around them. */
const UNSAFE_CHARACTERS = /[\p{Cc}\u202a-\u202e\u2066-\u2069]/gu;

export const hasUnsafeCharacters = (text: string) => text.search(UNSAFE_CHARACTERS) >= 0;

export function cleanName(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  return value.replace(UNSAFE_CHARACTERS, '').trim().replace(/\s+/g, ' ') || undefined;
}

/** The company's name, unless what the server or an earlier session named is another company. */
export function companyNameFromSession(
  companyId: string,
  company?: unknown,
  previousUser?: Pick<AuthUser, 'companyId' | 'companyName'> | null,
): string | undefined {
  if (isRecord(company)) return company._id === companyId ? cleanName(company.name) : undefined;
  return previousUser?.companyId === companyId ? cleanName(previousUser.companyName) : undefined;
}
