import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { ShownMessage } from './shown-message.ts';

const pageSize = 80;
/** What the main process gives at once. */
const maxPageSize = 200;

/** The stored messages of a conversation, from the newest back to where the reader has been. */
export class MessageHistory {
  readonly #subChatId: string;
  readonly #chats: RpcApi['chats'];
  #messages: readonly ShownMessage[] = [];
  #oldestSequence: number | undefined;
  #hasOlder = false;
  #loading: Promise<void> | undefined;

  constructor(subChatId: string, chats: RpcApi['chats']) {
    this.#subChatId = subChatId;
    this.#chats = chats;
  }

  get messages(): readonly ShownMessage[] {
    return this.#messages;
  }

  get hasOlder(): boolean {
    return this.#hasOlder;
  }

  get isLoading(): boolean {
    return this.#loading !== undefined;
  }

  /** Reads the newest messages, as many as there were. */
  async read(): Promise<void> {
    const limit = Math.min(Math.max(pageSize, this.#messages.length), maxPageSize);
    const page = await this.#chats.listMessages.query({ subChatId: this.#subChatId, limit });
    this.#messages = page.messages;
    this.#oldestSequence = page.oldestSequence ?? undefined;
    this.#hasOlder = page.hasMoreBefore;
  }

  loadOlder(limit = pageSize): Promise<void> {
    this.#loading ??= this.#loadOlder(limit).finally(() => (this.#loading = undefined));
    return this.#loading;
  }

  /** Goes back as far as this message; false when it is not there any more. */
  async loadUntil(messageId: string): Promise<boolean> {
    const message = await this.#chats.getMessage.query({ subChatId: this.#subChatId, messageId });
    if (!message) return false;
    while (this.#hasOlder && message.sequence < (this.#oldestSequence ?? 0)) {
      await this.loadOlder(maxPageSize);
    }
    return true;
  }

  /** Gets a message that was too large to come with the others. */
  async loadOmitted(messageId: string): Promise<void> {
    const whole = await this.#chats.getMessage.query({ subChatId: this.#subChatId, messageId });
    if (!whole) return;
    this.#messages = this.#messages.map((message) => (message.id === messageId ? whole : message));
  }

  /** Adds messages at the end. One that was there before stood at the end of what has been replaced. */
  append(...added: ShownMessage[]): void {
    const ids = new Set(added.map(({ id }) => id));
    const replaced = this.#messages.findIndex(({ id }) => ids.has(id));
    const kept = replaced === -1 ? this.#messages : this.#messages.slice(0, replaced);
    this.#messages = [...kept, ...added];
  }

  /** Takes out the message that is still being written. */
  take(messageId: string): ShownMessage | undefined {
    const taken = this.#messages.find(({ id }) => id === messageId);
    this.#messages = this.#messages.filter((message) => message !== taken);
    return taken;
  }

  async #loadOlder(limit: number): Promise<void> {
    const beforeSequence = this.#oldestSequence;
    const page = await this.#chats.listMessages.query({
      subChatId: this.#subChatId,
      limit,
      beforeSequence,
    });
    // The history was read anew meanwhile.
    if (this.#oldestSequence !== beforeSequence) return;
    this.#messages = [...page.messages, ...this.#messages];
    this.#oldestSequence = page.oldestSequence ?? beforeSequence;
    this.#hasOlder = page.hasMoreBefore;
  }
}
