import type {
  TurnExtensions,
  TurnOperation,
} from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { shortId } from '#shared/bound-logger.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { parseImChatExt } from './im-chat.ts';

interface Deps {
  /** Returns the channel of a chat, or null for a task. */
  getImChatContext: (chatId: string) => { channelId?: string } | null;
  isChannelAllowed: (channelId: string) => boolean;
  log: CategoryLogger;
}

/** The operations that make the agent work. The user can still tidy up the queue of a closed channel. */
const guardedOperations: readonly TurnOperation[] = ['submit-message', 'start-queued-message'];

/** The organisation does not allow the channel that the chat belongs to. */
export class ImChatOperationPolicyError extends CodedError {
  readonly operation: TurnOperation;
  readonly channelId: string | undefined;

  constructor(operation: TurnOperation, channelId: string | undefined) {
    super('IM_CHAT_OPERATION_BLOCKED');
    this.operation = operation;
    this.channelId = channelId;
  }
}

/** Decides whether a channel's chat may still be used. Chats remain when their channel is no longer allowed. */
export class ImChatOperationPolicyService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  assertAllowed(chatId: string, operation: TurnOperation): void {
    const context = this.#deps.getImChatContext(chatId);
    if (!context) return;
    const { channelId } = context;
    const fields = { chat: shortId(chatId), channelId: channelId ?? 'unknown', operation };
    if (this.#isAllowed(channelId, fields)) return;
    this.#deps.log.warn('IM chat operation blocked by channel policy', fields);
    throw new ImChatOperationPolicyError(operation, channelId);
  }

  #isAllowed(channelId: string | undefined, fields: Record<string, unknown>): boolean {
    const { isChannelAllowed, log } = this.#deps;
    try {
      return channelId !== undefined && isChannelAllowed(channelId);
    } catch (error) {
      const data = { ...fields, error: errorMessage(error) };
      log.warn('Failed to evaluate IM chat operation policy', data);
      return false;
    }
  }
}

/** Keeps the chats of channels that are not allowed from starting turns, until disposed. */
export function guardImChats(
  { guards }: Pick<TurnExtensions, 'guards'>,
  deps: Pick<Deps, 'isChannelAllowed' | 'log'>,
): Dispose {
  const policy = new ImChatOperationPolicyService({
    ...deps,
    getImChatContext(chatId) {
      const { chatType, ext = null } = getChatRow(chatId) ?? {};
      return chatType === 'im' ? { channelId: parseImChatExt(ext).channelPlatform } : null;
    },
  });
  return guards.register((operation, subChatId) => {
    const chatId = guardedOperations.includes(operation) && findChatIdOfSubChat(subChatId);
    if (chatId) policy.assertAllowed(chatId, operation);
  });
}
