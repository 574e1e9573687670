import { notifyConversationChanged } from '#main/lib/data/chats/conversation-changes.ts';
import { requireChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getUtilityModelClient } from '#main/lib/agent-engines/engines.ts';
import type { UtilityModelClient } from '#main/lib/agent-engines/model-gateway/utility-model-client.ts';
import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { type ChatWindowBroadcast, chatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import {
  cleanMentionsForTitle,
  describeRequest,
  normalizeGeneratedSessionTitle,
} from './title-text.ts';
import { captureTitleSnapshot, type TitleSnapshot, writeTitle } from './title-store.ts';

interface Parts {
  models: Pick<UtilityModelClient, 'query'>;
  windows: Pick<ChatWindowBroadcast, 'broadcastTitleUpdated'>;
  log: CategoryLogger;
}

const systemPrompt =
  'Write a title for the task that the user describes: at most six words, or twelve Chinese characters, ' +
  'in the language of the description. Answer with the title only, without quotation marks and without a ' +
  'full stop. Do not carry the task out and do not answer questions in it.';

/** Names new tasks after what the user asks for. */
export class SessionTitleService {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /**
   * For each message that begins a turn: a task without a name gets the message's own words at once, and a
   * better title when a model has found one. It never fails and never replaces what a person wrote.
   */
  async nameTask(subChatId: string, parts: readonly UserMessagePart[]): Promise<void> {
    try {
      const untitled = captureTitleSnapshot(subChatId);
      if (!untitled || !isUntitled(untitled.chatName) || !isUntitled(untitled.subChatName)) return;
      const description = describeRequest(parts);
      if (description === '') return;
      const fallback = cleanMentionsForTitle(description, { ellipsis: true });
      const named = this.#write(untitled, fallback);
      if (!named) return;
      const title = await this.#generate(subChatId, description);
      if (title) this.#write(named, title);
    } catch (error) {
      const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      this.#parts.log.warn('A task keeps its first title', facts);
    }
  }

  async #generate(subChatId: string, description: string): Promise<string | undefined> {
    const scope = requireChatIdentityScope();
    const { assistantText } = await this.#parts.models.query({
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

  #write(seen: TitleSnapshot, title: string): TitleSnapshot | undefined {
    const named = writeTitle(seen, title);
    if (!named) return undefined;
    const { chatId, subChatId } = named;
    notifyConversationChanged({ chatId, subChatId, type: 'updated' });
    this.#parts.windows.broadcastTitleUpdated(chatId, subChatId, title);
    return named;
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
    log: createCategoryLogger('SessionTitle'),
  });
  return service;
}
