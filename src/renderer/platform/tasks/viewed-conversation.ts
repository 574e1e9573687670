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
  #isCovered = false;

  readonly subscribe = this.#changed.on;

  readonly getCurrent = (): ConversationRef | undefined => this.#current;

  /** Whether the user sees the panel instead. The conversation is open nevertheless. */
  get isCovered(): boolean {
    return this.#isCovered;
  }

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

  /** Announces that the panel covers the conversation, until it no longer does. */
  cover(): Dispose {
    this.#setCovered(true);
    return () => this.#setCovered(false);
  }

  #setCovered(isCovered: boolean): void {
    this.#isCovered = isCovered;
    this.#changed.emit();
  }
}

export const viewedConversation = new ViewedConversation();
