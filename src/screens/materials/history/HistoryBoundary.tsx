import { type ReactNode, useState } from 'react';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { HistoryError } from './HistoryError';

/** Keeps what the server has sent, and nobody can draw, from taking more than its own part of the history away. */
export function HistoryBoundary({ children }: { children: ReactNode }) {
  const [tries, setTries] = useState(0);
  return (
    <ErrorBoundary key={tries} fallback={<HistoryError error={null} onRetry={() => setTries(tries + 1)} />}>
      {children}
    </ErrorBoundary>
  );
}
