import { Component, type ErrorInfo, type ReactNode } from 'react';
import { errorMessage } from '#shared/errors.ts';
import { ErrorState } from '../design/states.tsx';
import { createPageLogger } from '../logging/page-logger.ts';

const log = createPageLogger('ErrorBoundary');

interface Props {
  children: ReactNode;
  /** What the children show. When something else comes, it is drawn in spite of the failure before. */
  subject?: unknown;
  /** Drawn instead of what failed, unless a message with a button will do; `retry` draws that again. */
  fallback?: (error: unknown, retry: () => void) => ReactNode;
}

/** Keeps a part of the screen that fails from taking the rest with it. */
export class ErrorBoundary extends Component<Props, { failure?: { error: unknown } }> {
  override state: { failure?: { error: unknown } } = {};

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    log.error('A part of the page failed', { error: errorMessage(error), componentStack });
  }

  override componentDidUpdate({ subject }: Props): void {
    if (this.state.failure && subject !== this.props.subject) this.#retry();
  }

  readonly #retry = (): void => this.setState({ failure: undefined });

  override render(): ReactNode {
    const { failure } = this.state;
    const { children, fallback = drawFailure } = this.props;
    return failure ? fallback(failure.error, this.#retry) : children;
  }
}

function drawFailure(error: unknown, retry: () => void): ReactNode {
  return <ErrorState error={error} onRetry={retry} />;
}
