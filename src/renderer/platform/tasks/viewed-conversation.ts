import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';

export type ConversationRef =
  | { chatId: string; subChatId: string }
  /** A task in the background. */
  | { sessionId: string };

/** The conversation that this window shows. */
class ViewedConversation {
  readonly #changed = new Emitter();
  #current: ConversationRef | undefined;

  readonly subscribe = this.#changed.on;

  readonly getCurrent = (): ConversationRef | undefined => this.#current;

  /** Announces the conversation until it is no longer shown. */
  show(conversation: ConversationRef): Dispose {
    this.#current = conversation;
    this.#changed.emit();
    return () => {
      if (this.#current !== conversation) return;
      this.#current = undefined;
      this.#changed.emit();
    };
  }
}

export const viewedConversation = new ViewedConversation();
