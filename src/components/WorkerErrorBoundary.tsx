import type { ReactNode } from 'react';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { ErrorBoundary } from './ErrorBoundary';

/** For screens that outlive a change of workers: the next one finds nothing that was opened, written or said before him. */
export function WorkerErrorBoundary({ children }: { children: ReactNode }) {
  const { companyId, workerId } = useSessionOwner();
  return <ErrorBoundary key={`${companyId}:${workerId}`}>{children}</ErrorBoundary>;
}
