import { useAuthStore } from '@/store/authStore';

/** Changes with every sign-in. As a component's key it lets nobody see what was read for the worker before him. */
export const useOwnerKey = () =>
  useAuthStore(({ isAuthenticated, sessionToken, user, workerId }) =>
    JSON.stringify([user?.companyId, workerId || user?.workerId, sessionToken, isAuthenticated]),
  );
