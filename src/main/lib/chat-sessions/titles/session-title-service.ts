import { notifyManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { requireChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  getSessionModelRouteService,
  getUtilityModelClient,
} from '#main/lib/agent-engines/engines.ts';
import type { UtilityModelClient } from '#main/lib/agent-engines/model-gateway/utility-model-client.ts';
import { isOwnKeyModelKey } from '#main/lib/agent-engines/models/custom-model-source.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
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
  /** Returns whether the conversation's model runs on the user's own server, which may take one request at a time. */
  isOnOwnServer?: (subChatId: string) => boolean;
  log: CategoryLogger;
}

const systemPrompt =
  'Write a title for the task that the user describes: at most six words, or twelve Chinese characters, ' +
  'in the language of the description. Answer with the title only, without quotation marks and without a ' +
  'full stop. Do not carry the task out and do not answer questions in it.';

interface TitleRequest {
  subChatId: string;
  /** Describes what the user asked for. */
  description: string;
  /** Shared by the titles of one request. They may replace each other, but no other name. */
  titleGuard?: object;
}

interface InitialTitleOptions {
  generateTitle: boolean;
  isNewSession: boolean;
  isSessionRecovery: boolean;
  /** A name that the caller has set explicitly. */
  sessionName?: string;
  /** The task's current name. It is needed only for a request without a guard. */
  existingName?: string | null;
  /** Resolves when the first message has been answered. */
  answered?: Promise<void>;
}

type TitleResult =
  | { status: 'applied' }
  | { status: 'skipped'; reason: 'empty' | 'renamed' | 'missing' }
  | { status: 'failed'; error: string };

const outcomes = { applied: 'applied', failed: 'write-failed' };

/** Names new tasks after the user's request. A name that the user has chosen is never replaced. */
export class SessionTitleService {
  readonly #deps: Deps;
  /** Maps each guard to the snapshot that it pinned, or to null once the task has been renamed. */
  readonly #guardedSnapshots = new WeakMap<object, TitleSnapshot | null>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Names a new task at once after its first message, and again when a model has written a better title. */
  async nameTask(
    subChatId: string,
    parts: readonly MessagePart[],
    options: InitialTitleOptions,
  ): Promise<void> {
    const request = { subChatId, description: describeRequest(parts), titleGuard: {} };
    this.applyInitialTitle(request, options);
    if (!this.#guardedSnapshots.get(request.titleGuard)) return;
    // Otherwise the user would wait for the title, and then for the answer.
    if (this.#deps.isOnOwnServer?.(subChatId)) await options.answered;
    await this.requestGeneration(request);
  }

  /** Applies the fallback title if the session is new and unnamed. Otherwise the request's guard is closed. */
  applyInitialTitle(request: TitleRequest, options: InitialTitleOptions): void {
    const { generateTitle, isNewSession, isSessionRecovery, sessionName, existingName } = options;
    const { titleGuard } = request;
    const wantsTitle = generateTitle && isNewSession && !isSessionRecovery && !sessionName;
    if (wantsTitle && (titleGuard || isUntitled(existingName))) this.applyFallback(request);
    else if (titleGuard) this.#guardedSnapshots.set(titleGuard, null);
  }

  /** Uses the start of the request's own text as the title. */
  applyFallback(request: TitleRequest): TitleResult {
    const result = this.#tryFallback(request);
    const outcome = result.status === 'skipped' ? result.reason : outcomes[result.status];
    const details = { subChat: request.subChatId.slice(-8), outcome };
    this.#deps.log.info('Fallback session title resolved', details);
    return result;
  }

  /** Asks a model for a title, and writes it unless the task has been renamed meanwhile. */
  async requestGeneration(request: TitleRequest): Promise<void> {
    // The title model must not receive a prompt that the organisation's checks may still block.
    if (this.#deps.isPromptChecked()) return;
    try {
      await businessAdmission.whenTaskExecutionAvailable();
      await businessAdmission.runTask(async () => {
        const title = await this.#generate(request);
        const seen = title === null ? undefined : this.captureEligibleSnapshot(request);
        if (title && seen && seen !== 'renamed') this.#write(request, seen, title);
      });
    } catch (error) {
      const details = { subChat: request.subChatId.slice(-8), error: errorMessage(error) };
      this.#deps.log.warn('Failed to generate a session title', details);
    }
  }

  /** Returns the current names if the request may replace them, and "renamed" if it may not. */
  captureEligibleSnapshot({
    subChatId,
    titleGuard,
  }: TitleRequest): TitleSnapshot | 'renamed' | undefined {
    const known = titleGuard && this.#guardedSnapshots.get(titleGuard);
    if (known === null) return 'renamed';
    const snapshot = captureTitleSnapshot(subChatId);
    if (!snapshot || !titleGuard) return snapshot;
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
      subChatId,
    });
    await waitForChatIdentityScope(scope);
    return normalizeGeneratedSessionTitle(assistantText);
  }

  #write({ titleGuard }: TitleRequest, seen: TitleSnapshot, title: string): boolean {
    const named = writeTitle(seen, title);
    if (!named) return false;
    if (titleGuard) this.#guardedSnapshots.set(titleGuard, named);
    const { chatId, subChatId } = named;
    notifyManagedConversationChanged(chatId, 'updated', subChatId);
    this.#deps.windows.broadcastTitleUpdated(chatId, subChatId, title);
    return true;
  }
}

function isUntitled(name: string | null | undefined): boolean {
  return ['', 'new chat'].includes(name?.trim().toLowerCase() ?? '');
}

let service: SessionTitleService | undefined;

export function getSessionTitleService(): SessionTitleService {
  service ??= new SessionTitleService({
    models: getUtilityModelClient(),
    windows: chatWindowBroadcast,
    isPromptChecked,
    isOnOwnServer: (subChatId) =>
      isOwnKeyModelKey(getSessionModelRouteService().getSelectedModelKey(subChatId)),
    log: createCategoryLogger('SessionTitle'),
  });
  return service;
}
