/*
 * Shows one failure notice with a retry button in place of safety content that throws while
 * rendering. The content comes as a function that receives the same retry, so it can report a
 * failed answer without throwing.
 */
import { Component, Fragment, type ReactNode } from 'react';
import { Button } from '@/components/Button';
import { Banner } from '@/components/fieldWork/pieces';
import { useMobileCopy } from '@/i18n';

export function SafetyFailure({ retry }: { retry(): void }) {
  const { copy } = useMobileCopy();
  return (
    <>
      <Banner
        icon="alert-circle-outline"
        isWarning
        text={copy('Înregistrările SSM și EIP nu au putut fi încărcate. Nu presupunem că lipsesc.')}
      />
      <Button label={copy('Încearcă din nou')} onPress={retry} />
    </>
  );
}

/** An answer that cannot be drawn is a failed one. A retry builds the content anew, which asks anew. */
export class SafetyQueryBoundary extends Component<{ children(retry: () => void): ReactNode }> {
  override state = { hasFailed: false, attempt: 0 };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  /**
   * The attempt is the key of the fragment: going from 0 to 1 discards the old content and its
   * state, even when nothing was thrown.
   */
  private readonly retry = () => this.setState({ hasFailed: false, attempt: this.state.attempt + 1 });

  override render() {
    if (this.state.hasFailed) return <SafetyFailure retry={this.retry} />;
    return <Fragment key={this.state.attempt}>{this.props.children(this.retry)}</Fragment>;
  }
}
