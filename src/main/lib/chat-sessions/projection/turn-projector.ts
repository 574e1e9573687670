import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { ConversationFact } from '#main/lib/data/session-history/conversation-facts.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import {
  MessagePartProjectionAccumulator,
  type MessagePartsSnapshot,
} from '#shared/messages/message-accumulator.ts';
import type { Message, MessageStatus, TaskStatus } from '#shared/messages/message.ts';
import {
  isAssistantProjectionEvent,
  type SessionEvent,
  type SessionEventOf,
} from '#shared/messages/session-events.ts';

const log = createCategoryLogger('TurnProjector');

/** How long a change may be lost if the application dies. */
const minSaveDelay = 1000;
/** Each write carries the whole message. A long one is written less often, so that it holds nobody up. */
const pausePerWriteTime = 50;

export interface TurnProjectorDependencies {
  messages: {
    /** Writes the message as it stands; the first time it is added behind the others. */
    saveMessage(input: { chatId: string; subChatId: string; message: Message }): void;
  };
  /** The fact is only made when somebody listens. */
  publishFact: (subChatId: string, make: () => ConversationFact) => void;
}

interface TurnProjectorInput {
  chatId: string;
  subChatId: string;
  assistantMessageId: string;
  identityScope: LocalIdentityScope;
  /** The host's turn, as those who follow the conversation know it. */
  presentationId?: string;
}

/** Keeps the assistant message of a running turn, and writes it to the database now and then. */
export class SessionMessageTurnProjector {
  readonly #input: TurnProjectorInput;
  readonly #dependencies: TurnProjectorDependencies;
  readonly #accumulator = new MessagePartProjectionAccumulator();
  #status: MessageStatus = 'streaming';
  #taskStatus: TaskStatus = 'running';
  #saveTimer: NodeJS.Timeout | undefined;
  #saveDelay = minSaveDelay;

  constructor(input: TurnProjectorInput, dependencies: TurnProjectorDependencies) {
    assertLocalIdentityScope(input.identityScope);
    this.#input = input;
    this.#dependencies = dependencies;
  }

  project(event: SessionEvent): void {
    this.#accumulator.apply(event);
    this.#publishObservation(event);
    this.#saveTimer ??= setTimeout(() => this.#trySave(), this.#saveDelay).unref();
  }

  /**
   * Stores the card of an online resource before anybody is shown it. False when that failed: a card that is gone
   * after a restart is worse than one that comes with it.
   */
  commitArtifactLinkForDelivery(event: SessionEventOf<'artifact-link-available'>): boolean {
    assertLocalIdentityScope(this.#input.identityScope);
    this.project(event);
    return this.#trySave();
  }

  /** For a page that comes in the middle. */
  getSnapshot(): MessagePartsSnapshot {
    return {
      type: 'message-parts-snapshot',
      parts: this.#accumulator.getPartsSnapshot(),
      currentTextAcc: this.#accumulator.getCurrentTextAcc(),
      messageMetadata: this.#accumulator.getMetadata(),
    };
  }

  /** Writes the message now. At the end of the turn it is called with the status that stays. */
  flushAssistantSnapshot(status = this.#status, taskStatus = this.#taskStatus): void {
    this.#status = status;
    this.#taskStatus = taskStatus;
    clearTimeout(this.#saveTimer);
    this.#saveTimer = undefined;
    const { chatId, subChatId, identityScope } = this.#input;
    assertLocalIdentityScope(identityScope);
    const startedAt = performance.now();
    this.#dependencies.messages.saveMessage({ chatId, subChatId, message: this.#message() });
    const writeTime = performance.now() - startedAt;
    this.#saveDelay = Math.max(minSaveDelay, writeTime * pausePerWriteTime);
  }

  #trySave(): boolean {
    try {
      this.flushAssistantSnapshot();
      return true;
    } catch (error) {
      // The next event tries again, and the end of the turn reports a failure that lasts.
      log.warn('Failed to save a running message', { error: errorMessage(error) });
      return false;
    }
  }

  #publishObservation(event: SessionEvent): void {
    const { subChatId, presentationId: hostTurnId } = this.#input;
    const { publishFact } = this.#dependencies;
    const isProjected = isAssistantProjectionEvent(event);
    if (isProjected) {
      publishFact(subChatId, () => ({
        kind: 'message-patch',
        hostTurnId,
        message: this.#message(),
      }));
    }
    if (!isProjected || event.type === 'ask-user-question-result') {
      publishFact(subChatId, () => ({ kind: 'interaction', hostTurnId, event }));
    }
  }

  #message(): Message {
    return {
      id: this.#input.assistantMessageId,
      role: 'assistant',
      parts: this.#accumulator.getProjectedPartsSnapshot(),
      metadata: {
        ...this.#accumulator.getMetadata(),
        status: this.#status,
        taskStatus: this.#taskStatus,
      },
    };
  }
}
