import type { ReactNode } from 'react';
import { InternalScreenNotice } from '@/components/InternalScreenNotice';
import { useAuthStore } from '@/store/authStore';
import { isInternalRole } from '@/utils/internalRoles';

/** Shows a tool of the technical team to those whose tool it is, and to nobody else. */
export function InternalRoute({ children }: { children: ReactNode }) {
  const isInternal = useAuthStore((session) => isInternalRole(session.user?.role));
  return isInternal ? children : <InternalScreenNotice />;
}
