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
