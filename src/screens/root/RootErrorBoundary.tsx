/*
 * Catches what its descendants throw while React renders them, reports it and puts an error screen
 * in their place. The derived state switches the view first, then the catch hook writes to the
 * startup log and to Sentry. The button on the error screen leads back through the restart
 * handler, which clears the state and so mounts the children anew. Failures in event handlers or
 * in promises do not reach a React boundary by themselves.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { Button } from '@/components/Button';
import { FullScreenNotice } from '@/components/FullScreenNotice';
import { Sentry } from '@/config/sentry';
import { useMobileCopy } from '@/i18n';
import { logStartupError } from '@/services/foundation/startupCrashLogger';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { getUserFriendlyMessage } from './rootErrorText';

interface RootErrorState {
  hasError: boolean;
  error: { message?: unknown } | null;
}

const MAX_LOGGED_STACK = 500;

/** The last resort for a failure anywhere in the application. */
export class RootErrorBoundary extends Component<{ children?: ReactNode }, RootErrorState> {
  override state: RootErrorState = { hasError: false, error: null };

  /**
   * React calls this while rendering, so it only computes state; the reporting waits for
   * `componentDidCatch`.
   */
  static getDerivedStateFromError(error: RootErrorState['error']): RootErrorState {
    return { hasError: true, error };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    // Only the startup log gets the shortened stack, or null when there is none. Sentry receives
    // it whole.
    logStartupError('root_error_boundary_component_did_catch', error, {
      componentStack: componentStack?.slice(0, MAX_LOGGED_STACK) ?? null,
    });
    Sentry.captureException(error, { extra: { componentStack } });
  }

  /** What failed may fail again: unsent work leaves the phone first. */
  private readonly handleRestart = async (): Promise<void> => {
    // The reset waits until the sync settles. A rejection is swallowed, because otherwise the line
    // below would be skipped and the worker would stay on the error screen.
    await offlineSyncService.forceSync().catch(() => undefined);
    this.setState({ hasError: false, error: null });
  };

  override render(): ReactNode {
    const { hasError, error } = this.state;
    return hasError ? <RootErrorScreen error={error} onRetry={this.handleRestart} /> : this.props.children;
  }
}

function RootErrorScreen({ error, onRetry }: { error: RootErrorState['error']; onRetry: () => void }) {
  const { copy } = useMobileCopy();
  return (
    <FullScreenNotice title={copy('A apărut o eroare')} text={getUserFriendlyMessage(error)}>
      <Button icon="refresh" label={copy('Încearcă din nou')} onPress={onRetry} />
    </FullScreenNotice>
  );
}
