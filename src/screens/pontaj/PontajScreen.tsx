import type { ComponentType } from 'react';
import { WorkerErrorBoundary } from '@/components/WorkerErrorBoundary';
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
  if (!PontajScreenContent) return <AttendanceLoadFailure />;
  return (
    <WorkerErrorBoundary>
      <PontajScreenContent />
    </WorkerErrorBoundary>
  );
}
