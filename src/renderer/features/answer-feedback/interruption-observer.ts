import { useEffect, useState } from 'react';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { isIdentityStale } from '#renderer/platform/rpc/error-classifiers.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';

const retryMs = 5000;

/** The conversation can be observed again after `retryAfterMs`. */
export class RetryableInterruptionError extends CodedError {
  readonly retryAfterMs: number;

  constructor(retryAfterMs: number, cause?: unknown) {
    const message = 'Interruption dependency temporarily unavailable';
    super('INTERRUPTIONS_UNAVAILABLE', { message, cause });
    this.retryAfterMs = retryAfterMs;
  }
}

interface Observer {
  next: (messageIds: readonly string[]) => void;
  error: (error: unknown) => void;
}

/** Reports the answers of a conversation that were cut off and on which feedback can be given. */
function observeInterruptions(
  { answerFeedback }: Pick<RpcApi, 'answerFeedback'>,
  subChatId: string,
  observer: Observer,
): Dispose {
  const subscription = answerFeedback.interruptions.subscribe(
    { subChatId },
    {
      onData: (targets) => observer.next(targets.map(({ messageId }) => messageId)),
      onError: (cause) =>
        observer.error(
          isIdentityStale(cause) ? cause : new RetryableInterruptionError(retryMs, cause),
        ),
    },
  );
  return () => subscription.unsubscribe();
}

/** Returns whether the answer was cut off and takes feedback. Without a conversation, nothing is observed. */
export function useIsInterruptedAnswer(subChatId: string | undefined, messageId: string): boolean {
  const { rpc } = usePageSession();
  const [messageIds, setMessageIds] = useState<readonly string[]>([]);
  useEffect(() => {
    if (subChatId === undefined) return undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let stop: Dispose = () => {};
    const start = (): void => {
      stop = observeInterruptions(rpc, subChatId, {
        next: setMessageIds,
        error(error) {
          if (error instanceof RetryableInterruptionError) {
            timer = setTimeout(start, error.retryAfterMs);
          }
        },
      });
    };
    start();
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [rpc, subChatId]);
  return messageIds.includes(messageId);
}
