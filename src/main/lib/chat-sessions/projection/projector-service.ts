import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { getChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { deleteMessageById } from '#main/lib/data/messages/message-writes.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

const log = createCategoryLogger('TurnProjector');

/**
 * Removes the messages of a turn whose start is rolled back. Both methods return whether a row was deleted, so
 * that callers announce only real deletions. They throw identity errors and log all others.
 */
export class SessionMessageProjectorService {
  readonly #deliveryChanges = new Emitter<string>();

  /** Calls the listener with the sub-chat id when a deletion may have changed which artifacts were delivered. */
  readonly onArtifactDeliveryChanged = this.#deliveryChanges.on;

  deleteUserMessage(input: {
    subChatId: string;
    userMessageId: string;
    identityScope?: LocalIdentityScope;
  }): boolean {
    const scope = input.identityScope ?? getChatIdentityScope();
    const remove = () => this.#delete('user', input.subChatId, input.userMessageId);
    return scope ? runWithChatIdentityScope(scope, remove) : remove();
  }

  deleteAssistantMessage(input: { subChatId: string; assistantMessageId: string }): boolean {
    return this.#delete('assistant', input.subChatId, input.assistantMessageId);
  }

  #delete(role: 'user' | 'assistant', subChatId: string, messageId: string): boolean {
    const fields = { subChatId: subChatId.slice(-8), messageId };
    try {
      if (!deleteMessageById({ subChatId, messageId })) return false;
    } catch (error) {
      if (error instanceof LocalIdentityError) throw error;
      log.warn(`Failed to delete ${role} projection`, { ...fields, error: errorMessage(error) });
      return false;
    }
    log.debug(role === 'user' ? 'User projection deleted' : 'Assistant projection deleted', fields);
    this.#deliveryChanges.emit(subChatId);
    return true;
  }
}

export const sessionMessageProjectorService = new SessionMessageProjectorService();
