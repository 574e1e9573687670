import { useState } from 'react';
import { isConnectionLost } from '#renderer/platform/rpc/error-classifiers.ts';
import type { SendState } from './send-status-banner.tsx';

const slowAfterMs = 5000;

/** Follows the submissions of a preview's composer. One that follows an uncertain one is a query of its result. */
export function useSendState() {
  const [state, setState] = useState<SendState>({ kind: 'idle' });
  const follow = async <Result>(submission: Promise<Result>): Promise<Result> => {
    setState(({ kind }) => (kind === 'unknown' ? { kind, querying: true } : { kind: 'sending' }));
    const timer = setTimeout(() => setState((known) => ({ ...known, slow: true })), slowAfterMs);
    try {
      const result = await submission;
      setState({ kind: 'idle' });
      return result;
    } catch (error) {
      setState(({ querying }) =>
        isConnectionLost(error) ? { kind: 'unknown', queryFailed: querying } : { kind: 'failed' },
      );
      throw error;
    } finally {
      clearTimeout(timer);
    }
  };
  return { state, follow };
}
