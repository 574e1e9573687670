import { untilAborted } from '#shared/async/abort.ts';
import {
  type AccessDecision,
  type AccessRequest,
  denyDecision,
  requestedPath,
} from './access-request.ts';

export const cancelledReason = 'The sandbox execution was cancelled.';

interface PendingRead {
  subChatId: string;
  path: string;
  decision: Promise<AccessDecision>;
  abort: AbortController;
  waiting: number;
}

/** Lets simultaneous reads of one file share a single question, which lasts as long as one of them waits. */
export class PendingReadApprovals {
  readonly #pending = new Set<PendingRead>();

  async request(
    {
      subChatId,
      request,
      signal,
    }: { subChatId: string; request: AccessRequest; signal: AbortSignal },
    decide: (signal: AbortSignal) => Promise<AccessDecision>,
  ): Promise<AccessDecision> {
    const read = this.#join(subChatId, requestedPath(request), decide);
    const { requestId, sessionId, executionId } = request;
    read.waiting += 1;
    try {
      return { ...(await untilAborted(read.decision, signal)), requestId, sessionId, executionId };
    } catch (error) {
      if (signal.aborted) return denyDecision(request, cancelledReason, 'cancelled');
      throw error;
    } finally {
      if (--read.waiting === 0) this.#drop(read);
    }
  }

  clear(subChatId: string): void {
    for (const read of this.#pending) if (read.subChatId === subChatId) this.#drop(read);
  }

  #join(
    subChatId: string,
    path: string,
    decide: (signal: AbortSignal) => Promise<AccessDecision>,
  ): PendingRead {
    for (const read of this.#pending) {
      if (read.subChatId === subChatId && read.path === path) return read;
    }
    const abort = new AbortController();
    const read = { subChatId, path, abort, waiting: 0, decision: decide(abort.signal) };
    this.#pending.add(read);
    return read;
  }

  #drop(read: PendingRead): void {
    this.#pending.delete(read);
    read.abort.abort();
  }
}
