import { useEffect } from 'react';
import { clearSentryUser, setSentryUser } from '@/config/sentry';
import { useAuthStore } from '@/store/authStore';

/** Keeps what runs beside the screens in step with who is signed in. */
export function AuthSync() {
  const isAuthenticated = useAuthStore((session) => session.isAuthenticated);
  const user = useAuthStore((session) => session.user);

  useEffect(() => {
    if (isAuthenticated && user) setSentryUser(user.id, { companyId: user.companyId, role: user.role });
    else clearSentryUser();
  }, [isAuthenticated, user]);

  return null;
}
