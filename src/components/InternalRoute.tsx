import type { ReactNode } from 'react';
import { useAuthStore } from '@/store/authStore';
import { isInternalRole } from '@/utils/internalRoles';
import { InternalScreenNotice } from './InternalScreenNotice';

interface InternalRouteProps {
  /** What others read in its place. */
  message?: string;
  children: ReactNode;
}

/** Shows a tool of the firm or its technical team to those whose tool it is, and to nobody else. */
export function InternalRoute({ message, children }: InternalRouteProps) {
  const isInternal = useAuthStore((session) => isInternalRole(session.user?.role));
  return isInternal ? children : <InternalScreenNotice message={message} />;
}
