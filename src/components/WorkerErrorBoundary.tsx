import type { ReactNode } from 'react';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { ErrorBoundary } from './ErrorBoundary';

/** For screens that outlive a sign-in: whoever comes next finds nothing that was opened, written or said before him. */
export function WorkerErrorBoundary({ children }: { children: ReactNode }) {
  return <ErrorBoundary key={JSON.stringify(useSessionOwner())}>{children}</ErrorBoundary>;
}
