import type { McpAppModelContext } from '#shared/chat-session/submit-message.ts';

/** Holds what the views of each conversation want the model to know with the next message. */
class McpAppModelContextStore {
  readonly #contexts = new Map<string, McpAppModelContext>();

  get(subChatId: string): McpAppModelContext | undefined {
    return this.#contexts.get(subChatId);
  }

  set(subChatId: string, context: McpAppModelContext): void {
    this.#contexts.set(subChatId, context);
  }

  /** Forgets a context that was sent. One that has replaced it in the meantime stays for the next message. */
  clearSent(subChatId: string, sent: McpAppModelContext): void {
    if (this.#contexts.get(subChatId) === sent) this.#contexts.delete(subChatId);
  }
}

export const mcpAppModelContextStore = new McpAppModelContextStore();

/** What one view wants the model to know, in the conversation beside which the view stands. */
export class ViewModelContextSource {
  #told: { subChatId: string; context: McpAppModelContext } | undefined;

  tell(subChatId: string, context: McpAppModelContext): void {
    this.#told = { subChatId, context };
    mcpAppModelContextStore.set(subChatId, context);
  }

  /** Withdraws the context unless it was sent, or another view has replaced it. */
  withdraw(): void {
    if (this.#told) mcpAppModelContextStore.clearSent(this.#told.subChatId, this.#told.context);
    this.#told = undefined;
  }

  /** Follows the view to another conversation, whose model knows nothing of the view yet. */
  moveTo(subChatId: string | undefined): void {
    const told = this.#told;
    this.withdraw();
    if (!told || subChatId === undefined || mcpAppModelContextStore.get(subChatId)) return;
    this.tell(subChatId, told.context);
  }
}
