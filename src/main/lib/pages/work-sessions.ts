import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { PageServiceError } from './errors.ts';
import type { WorkSessionRef } from './page-origins.ts';
import type { PagesClient } from './pages-client.ts';

interface Deps {
  client: PagesClient;
  log: CategoryLogger;
}

/** Reports conversations to the service, which binds a page only to a work session that it knows. */
export class WorkSessions {
  readonly #deps: Deps;
  readonly #reported = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the id of the conversation's work session once the service knows it. */
  async prepareWorkSession(
    sessionId: string,
    reference: WorkSessionRef,
    signal?: AbortSignal,
  ): Promise<string> {
    const assertCurrent = this.#deps.client.capturePagesOperation();
    if (reference.chatId !== sessionId) {
      const message = 'Page target does not match the source chat';
      throw new PageServiceError(message, 409, 'page-session-mismatch');
    }
    const subChat = getSubChatById(reference.subChatId);
    if (subChat?.chatId !== sessionId || !subChat.createdAt) throw reportFailedError();
    // Some engines name their session only when its first turn has ended.
    const id = subChat.sessionId ?? subChat.id;
    const isReported = await untilAborted(this.#report(id, subChat.createdAt), signal);
    signal?.throwIfAborted();
    assertCurrent();
    if (!isReported) throw reportFailedError();
    return id;
  }

  /** Makes the next publication report the session again. */
  invalidate(workSessionId: string): void {
    this.#reported.delete(workSessionId);
  }

  async #report(id: string, createdAt: Date): Promise<boolean> {
    const { client, log } = this.#deps;
    if (this.#reported.has(id)) return true;
    try {
      const body = { work_session_id: id, created_at: createdAt };
      const credential = await client.getPublishCredential();
      await client.credentialRequest(credential, 'POST', 'work-sessions', { body });
      this.#reported.add(id);
      return true;
    } catch (error) {
      log.warn('Failed to report a work session', { error: errorMessage(error) });
      return false;
    }
  }
}

function reportFailedError(): PageServiceError {
  const message = 'Desktop session report did not succeed';
  return new PageServiceError(message, 503, 'desktop-session-report-failed');
}
