import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';

interface ResultMessage {
  subtype: string;
  is_error?: boolean;
  errors?: readonly string[];
}

const log = createCategoryLogger('HiddenTurn');

/** Returns the iterator's next step, or "timeout" if it takes too long. Throws on abort or failure. */
export async function nextWithTimeout<Message>(
  iterator: AsyncIterator<Message>,
  timeoutMs: number,
  label: string,
  signal: AbortSignal,
): Promise<IteratorResult<Message> | 'timeout'> {
  signal.throwIfAborted();
  try {
    return await withDeadline(timeoutMs, () => iterator.next(), { signal });
  } catch (error) {
    signal.throwIfAborted();
    if (error instanceof DeadlineError) return 'timeout';
    throw new Error(`${label} stream failed: ${errorMessage(error)}`, { cause: error });
  }
}

/** Throws for a failed result. Running out of turns counts as a partial success if allowed and a tool succeeded. */
export function handleResultMessage(
  { subtype, is_error: isError, errors = [] }: ResultMessage,
  { allowPartialOnMaxTurns, logPrefix }: { allowPartialOnMaxTurns: boolean; logPrefix: string },
  toolResults: readonly { isError: boolean }[],
  onPartial: (isPartial: boolean) => void,
): void {
  if (subtype === 'success' && !isError) return;
  const hasUsableResult = toolResults.some((result) => !result.isError);
  if (subtype !== 'error_max_turns' || !allowPartialOnMaxTurns || !hasUsableResult) {
    throw new Error(errors.join('; ') || `${logPrefix} failed: ${subtype}`);
  }
  const toolCallCount = toolResults.length;
  log.info(`${logPrefix} max turns reached with partial tool results`, { toolCallCount });
  onPartial(true);
}
