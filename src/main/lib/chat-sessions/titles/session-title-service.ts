import { notifyConversationChanged } from '#main/lib/data/chats/conversation-changes.ts';
import { requireChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getUtilityModelClient } from '#main/lib/agent-engines/engines.ts';
import type { UtilityModelClient } from '#main/lib/agent-engines/model-gateway/utility-model-client.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { type ChatWindowBroadcast, chatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import { isPromptChecked } from '#main/lib/permissions/hooks/hooks.ts';
import { describeRequest } from './title-context.ts';
import {
  captureTitleSnapshot,
  isSameSnapshot,
  type TitleSnapshot,
  writeTitle,
} from './title-store.ts';
import { cleanMentionsForTitle, normalizeGeneratedSessionTitle } from './title-text.ts';

interface Deps {
  models: Pick<UtilityModelClient, 'query'>;
  windows: Pick<ChatWindowBroadcast, 'broadcastTitleUpdated'>;
  isPromptChecked: () => boolean;
  log: CategoryLogger;
}

const systemPrompt =
  'Write a title for the task that the user describes: at most six words, or twelve Chinese characters, ' +
  'in the language of the description. Answer with the title only, without quotation marks and without a ' +
  'full stop. Do not carry the task out and do not answer questions in it.';

interface TitleRequest {
  subChatId: string;
  /** What the user asks for. */
  description: string;
  /** The same for all titles of one request, which may replace each other and nothing else. */
  titleGuard: object;
}

type TitleResult =
  | { status: 'applied' }
  | { status: 'skipped'; reason: 'empty' | 'renamed' | 'missing' }
  | { status: 'failed'; error: string };

/** Names new tasks after what the user asks for. */
export class SessionTitleService {
  readonly #deps: Deps;
  /** Null once somebody else has named the task. */
  readonly #guardedSnapshots = new WeakMap<object, TitleSnapshot | null>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * For the first message of a new task: it gets the message's own words at once, and a better title when a
   * model has found one. It never fails and never replaces what a person wrote.
   */
  async nameTask(subChatId: string, parts: readonly UserMessagePart[]): Promise<void> {
    const request = { subChatId, description: describeRequest(parts), titleGuard: {} };
    const result = this.applyFallback(request);
    if (result.status === 'applied') await this.requestGeneration(request);
  }

  /** The request's own words as the title. */
  applyFallback(request: TitleRequest): TitleResult {
    const result = this.#tryFallback(request);
    const outcome = 'reason' in result ? result.reason : result.status;
    const facts = { subChat: request.subChatId.slice(-8), outcome };
    this.#deps.log.info('Fallback session title resolved', facts);
    return result;
  }

  /** What a model calls it, unless somebody has named the task meanwhile. */
  async requestGeneration(request: TitleRequest): Promise<void> {
    // No model may read by this way what the organisation has kept from the agent.
    if (this.#deps.isPromptChecked()) return;
    try {
      await businessAdmission.whenTaskExecutionAvailable();
      await businessAdmission.runTask(async () => {
        const title = await this.#generate(request);
        const seen = title === null ? undefined : this.captureEligibleSnapshot(request);
        if (title && seen && seen !== 'renamed') this.#write(request, seen, title);
      });
    } catch (error) {
      const facts = { subChat: request.subChatId.slice(-8), error: errorMessage(error) };
      this.#deps.log.warn('A task keeps its first title', facts);
    }
  }

  /** The names that a title may replace: those that the request has seen or given itself. */
  captureEligibleSnapshot({
    subChatId,
    titleGuard,
  }: TitleRequest): TitleSnapshot | 'renamed' | undefined {
    const known = this.#guardedSnapshots.get(titleGuard);
    if (known === null) return 'renamed';
    const snapshot = captureTitleSnapshot(subChatId);
    if (!snapshot) return undefined;
    const isEligible = known
      ? isSameSnapshot(known, snapshot)
      : isUntitled(snapshot.chatName) && isUntitled(snapshot.subChatName);
    this.#guardedSnapshots.set(titleGuard, isEligible ? snapshot : null);
    return isEligible ? snapshot : 'renamed';
  }

  #tryFallback(request: TitleRequest): TitleResult {
    const title = cleanMentionsForTitle(request.description, { ellipsis: true });
    if (title === '') return { status: 'skipped', reason: 'empty' };
    try {
      const seen = this.captureEligibleSnapshot(request);
      if (!seen) return { status: 'skipped', reason: 'missing' };
      const isNamed = seen !== 'renamed' && this.#write(request, seen, title);
      return isNamed ? { status: 'applied' } : { status: 'skipped', reason: 'renamed' };
    } catch (error) {
      return { status: 'failed', error: errorMessage(error) };
    }
  }

  async #generate({ subChatId, description }: TitleRequest): Promise<string | null> {
    const scope = requireChatIdentityScope();
    const { assistantText } = await this.#deps.models.query({
      purpose: 'session-title',
      level: 'lite',
      systemPrompt,
      prompt: description,
      maxTokens: 100,
      timeoutMs: 30_000,
      owner: { scope, sessionId: subChatId },
    });
    await waitForChatIdentityScope(scope);
    return normalizeGeneratedSessionTitle(assistantText);
  }

  #write({ titleGuard }: TitleRequest, seen: TitleSnapshot, title: string): boolean {
    const named = writeTitle(seen, title);
    if (!named) return false;
    this.#guardedSnapshots.set(titleGuard, named);
    const { chatId, subChatId } = named;
    notifyConversationChanged({ chatId, subChatId, type: 'updated' });
    this.#deps.windows.broadcastTitleUpdated(chatId, subChatId, title);
    return true;
  }
}

function isUntitled(name: string | null): boolean {
  return ['', 'new chat'].includes(name?.trim().toLowerCase() ?? '');
}

let service: SessionTitleService | undefined;

export function getSessionTitleService(): SessionTitleService {
  service ??= new SessionTitleService({
    models: getUtilityModelClient(),
    windows: chatWindowBroadcast,
    isPromptChecked,
    log: createCategoryLogger('SessionTitle'),
  });
  return service;
}
