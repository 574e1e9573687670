import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import {
  MessagePartProjectionAccumulator,
  type MessagePartsSnapshot,
} from '#shared/messages/message-accumulator.ts';
import type { Message, MessageStatus, TaskStatus } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import {
  isAssistantProjectionEvent,
  type SessionEvent,
  type SessionEventOf,
} from '#shared/messages/session-events.ts';
import { ProtectionScanner, type SensitiveVault } from './protection-metadata.ts';

const log = createCategoryLogger('TurnProjector');

/** How long a change may be lost if the application dies. */
const minSaveDelay = 1000;
/** Each write carries the whole message. A long one is written less often, so that it holds nobody up. */
const pausePerWriteTime = 50;

/** For those who follow a conversation without a window. */
export type ConversationFact =
  | { kind: 'message-patch'; hostTurnId: string | undefined; message: Message }
  | { kind: 'interaction'; hostTurnId: string | undefined; event: SessionEvent };

export interface TurnProjectorDependencies {
  messages: {
    /** Writes the message as it stands; the first time it is added behind the others. */
    saveMessage(input: { chatId: string; subChatId: string; message: Message }): void;
  };
  /** The fact is only made when somebody listens. Interactions must not be left out, patches may. */
  publishFact: (subChatId: string, make: () => ConversationFact, isInteraction?: boolean) => void;
  vault: SensitiveVault;
}

export interface TurnProjectorInput {
  chatId: string;
  subChatId: string;
  assistantMessageId: string;
  identityScope: LocalIdentityScope;
  /** The host's turn, as those who follow the conversation know it. */
  presentationId?: string;
  /** Holds parts back while it is open whether the turn has really failed. */
  visibleParts?: (parts: readonly MessagePart[]) => readonly MessagePart[];
}

/** Keeps the assistant message of a running turn, and writes it to the database now and then. */
export class SessionMessageTurnProjector {
  readonly #input: TurnProjectorInput;
  readonly #dependencies: TurnProjectorDependencies;
  readonly #protection: ProtectionScanner;
  readonly #accumulator = new MessagePartProjectionAccumulator();
  #status: MessageStatus = 'streaming';
  #taskStatus: TaskStatus = 'running';
  #saveTimer: NodeJS.Timeout | undefined;
  #saveDelay = minSaveDelay;
  #isDiscarded = false;

  constructor(input: TurnProjectorInput, dependencies: TurnProjectorDependencies) {
    assertLocalIdentityScope(input.identityScope);
    this.#input = input;
    this.#dependencies = dependencies;
    this.#protection = new ProtectionScanner(dependencies.vault, input.subChatId);
  }

  project(event: SessionEvent): void {
    this.#accumulator.apply(event);
    this.#publishObservation(event);
    if (this.#isDiscarded) return;
    this.#saveTimer ??= setTimeout(() => this.#saveInBackground(), this.#saveDelay).unref();
  }

  /** Before the message is deleted: nothing may write it again. */
  discard(): void {
    this.#isDiscarded = true;
    clearTimeout(this.#saveTimer);
  }

  /** For a page that comes in the middle. */
  getSnapshot(): MessagePartsSnapshot {
    return {
      type: 'message-parts-snapshot',
      parts: this.#visible(this.#accumulator.getPartsSnapshot()),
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
    const message = this.#message();
    const protection = this.#protection.getProtectionMetadata(message.parts, status);
    const metadata = { ...message.metadata, ...protection, taskStatus };
    const startedAt = performance.now();
    this.#dependencies.messages.saveMessage({
      chatId,
      subChatId,
      message: { ...message, metadata },
    });
    const writeTime = performance.now() - startedAt;
    this.#saveDelay = Math.max(minSaveDelay, writeTime * pausePerWriteTime);
  }

  /**
   * A card for an online resource is shown only once it is part of the stored message, so that it is still
   * there after a restart. The answer says to which message it belongs.
   */
  commitArtifactLinkForDelivery(
    event: SessionEventOf<'artifact-link-available'>,
  ): SessionEventOf<'artifact-link-available'> & { assistantMessageId: string } {
    this.#accumulator.apply(event);
    this.flushAssistantSnapshot();
    return { ...event, assistantMessageId: this.#input.assistantMessageId };
  }

  #saveInBackground(): void {
    try {
      this.flushAssistantSnapshot();
    } catch (error) {
      // The next event tries again, and the end of the turn reports a failure that lasts.
      log.warn('Failed to save a running message', { error: errorMessage(error) });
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
      publishFact(subChatId, () => ({ kind: 'interaction', hostTurnId, event }), true);
    }
  }

  #message(): Message {
    return {
      id: this.#input.assistantMessageId,
      role: 'assistant',
      parts: this.#visible(this.#accumulator.getProjectedPartsSnapshot()),
      metadata: { ...this.#accumulator.getMetadata(), status: this.#status },
    };
  }

  #visible(parts: readonly MessagePart[]): readonly MessagePart[] {
    return this.#input.visibleParts?.(parts) ?? parts;
  }
}
