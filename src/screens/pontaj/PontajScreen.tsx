import type { ComponentType } from 'react';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { AttendanceLoadFailure } from './AttendanceLoadFailure';

/** The tab is loaded with the shell: a part of it that cannot be loaded must not take the other tabs along. */
function loadContent(): ComponentType | undefined {
  try {
    return (require('./PontajScreenContent') as typeof import('./PontajScreenContent')).PontajScreenContent;
  } catch (error) {
    console.error('[Pontaj] Components load failed:', error);
    return undefined;
  }
}

const PontajScreenContent = loadContent();

export function PontajScreen() {
  const { companyId, workerId, sessionGeneration } = useSessionOwner();
  if (!PontajScreenContent) return <AttendanceLoadFailure />;
  // Each sign-in gets a screen of its own: nothing that was read for one worker is left for the next.
  return (
    <ErrorBoundary key={`${companyId}:${workerId}:${sessionGeneration}`}>
      <PontajScreenContent />
    </ErrorBoundary>
  );
}
