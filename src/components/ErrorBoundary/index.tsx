import { Component, type ComponentType, type ErrorInfo, type ReactNode } from 'react';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { restartApplication } from '@/services/foundation/restartApplication';
import { attempt } from '@/utils/attempt';
import { phoneTime } from '@/utils/time';
import { ErrorScreen } from './ErrorScreen';

export { getUserFriendlyErrorMessage } from './friendlyMessage';

interface ErrorBoundaryProps {
  children?: ReactNode;
  /** Shown instead of the error screen. */
  fallback?: ReactNode;
  onError?: (error: Error, errorInfo: ErrorInfo) => void;
  /** Offers the place in the component tree. */
  showDetails?: boolean;
}

interface ErrorBoundaryState {
  hasError: boolean;
  error: Error | null;
  componentStack: string | null;
  /** Retries already used on a failure of this message. */
  retryCount: number;
  lastRetryTime: number | null;
  lastErrorMessage: string;
}

const noFailure: ErrorBoundaryState = {
  hasError: false,
  error: null,
  componentStack: null,
  retryCount: 0,
  lastRetryTime: null,
  lastErrorMessage: '',
};

/** Content can throw anything, also a text or nothing at all; a report needs an error with a message. */
function toError(thrown: unknown): Error {
  if (thrown instanceof Error) return thrown;
  return new Error(attempt(() => String((thrown as { message?: unknown } | null)?.message ?? thrown)) ?? '');
}

/** Keeps a failure of its content from taking the application down, and lets the worker try again. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  static readonly MAX_RETRIES = 3;
  static readonly RETRY_COOLDOWN_MS = 5000;

  override state = noFailure;

  static getDerivedStateFromError(thrown: unknown): Partial<ErrorBoundaryState> {
    return { hasError: true, error: toError(thrown) };
  }

  override componentDidCatch(thrown: unknown, errorInfo: ErrorInfo): void {
    const error = toError(thrown);
    const componentStack = errorInfo.componentStack ?? '';
    this.setState(({ lastErrorMessage, retryCount }) => ({
      componentStack,
      lastErrorMessage: error.message,
      // The same failure goes on counting where it stood, so that it cannot be retried for ever.
      retryCount: error.message === lastErrorMessage ? retryCount : 0,
    }));
    attempt(() => errorReportingService.captureException(error, { componentStack, source: 'ErrorBoundary' }));
    attempt(() => this.props.onError?.(error, errorInfo));
  }

  private readonly retry = (): void => {
    const now = phoneTime.monotonic();
    const { retryCount, lastRetryTime } = this.state;
    if (retryCount >= ErrorBoundary.MAX_RETRIES) return;
    if (lastRetryTime !== null && now - lastRetryTime < ErrorBoundary.RETRY_COOLDOWN_MS) return;
    this.setState({
      hasError: false,
      error: null,
      componentStack: null,
      retryCount: retryCount + 1,
      lastRetryTime: now,
    });
  };

  private readonly reload = async (): Promise<void> => {
    try {
      await restartApplication();
    } catch {
      this.setState(noFailure);
    }
  };

  override render(): ReactNode {
    const { children, fallback, showDetails = false } = this.props;
    const { hasError, error, componentStack, retryCount } = this.state;
    if (!hasError) return children;
    if (fallback !== undefined) return fallback;
    return (
      <ErrorScreen
        error={error}
        isPersistent={retryCount >= ErrorBoundary.MAX_RETRIES}
        details={showDetails ? componentStack : null}
        onRetry={this.retry}
        onReload={this.reload}
      />
    );
  }
}

export function withErrorBoundary<Props extends object>(Content: ComponentType<Props>, fallback?: ReactNode) {
  return function WithErrorBoundary(props: Props) {
    return (
      <ErrorBoundary fallback={fallback}>
        <Content {...props} />
      </ErrorBoundary>
    );
  };
}

export default ErrorBoundary;
