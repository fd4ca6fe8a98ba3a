import { useAppIdentity } from '@/hooks/useAppIdentity';

/** Stands inside a text, and takes its look from it. */
export function CompanyName() {
  return useAppIdentity();
}
