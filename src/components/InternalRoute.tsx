import type { ReactNode } from 'react';
import { useAuthStore } from '@/store/authStore';
import { isInternalRole } from '@/utils/internalRoles';
import { InternalScreenNotice } from './InternalScreenNotice';

interface InternalRouteProps {
  /** What others read in its place. */
  message?: string;
  /** Left open to everybody by somebody whose tool it is. */
  isLeftOpen?: boolean;
  children: ReactNode;
}

/** Shows a tool of the firm or its technical team to those whose tool it is, and to nobody else. */
export function InternalRoute({ message, isLeftOpen = false, children }: InternalRouteProps) {
  const isInternal = useAuthStore((session) => isInternalRole(session.user?.role));
  return isLeftOpen || isInternal ? children : <InternalScreenNotice message={message} />;
}
