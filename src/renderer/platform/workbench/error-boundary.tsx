import { Component, type ErrorInfo, type ReactNode } from 'react';
import { errorMessage } from '#shared/errors.ts';
import { ErrorState } from '../design/states.tsx';
import { reportRenderCrash } from '../desktop/render-crash.ts';
import { createPageLogger } from '../logging/page-logger.ts';

const log = createPageLogger('ErrorBoundary');

interface Props {
  children: ReactNode;
  /** Names the part of the screen in crash reports. */
  name?: string;
  /** Identifies what the children show. When it changes, the error is cleared. */
  subject?: unknown;
  /** Renders a replacement for the default error message. `retry` renders the children again. */
  fallback?: (error: unknown, retry: () => void) => ReactNode;
}

/** Keeps an error in one part of the screen from unmounting the rest. */
export class ErrorBoundary extends Component<Props, { failure?: { error: unknown } }> {
  override state: { failure?: { error: unknown } } = {};

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    log.error('A part of the page failed', { error: errorMessage(error), componentStack });
    reportRenderCrash(error, { boundaryName: this.props.name ?? 'page', componentStack });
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
