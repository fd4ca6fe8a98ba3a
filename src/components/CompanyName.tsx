import { useAuthStore } from '@/store/authStore';
import { appDisplayName } from '@/store/companyIdentity';
import { getInstalledAppName } from '@/utils/notifications/installedAppName';

/** The name under which the application presents itself at the moment. */
export function useAppIdentity(): string {
  return useAuthStore(({ user }) => appDisplayName(user, getInstalledAppName()));
}

/** Stands inside a text, and takes its look from it. */
export function CompanyName() {
  return useAppIdentity();
}
