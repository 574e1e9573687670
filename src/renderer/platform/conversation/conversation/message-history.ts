import type { ConversationSource } from './conversation-source.ts';
import type { ShownMessage } from './shown-message.ts';

const pageSize = 80;
/** The largest page that a source returns. */
const maxPageSize = 200;

/** Holds the stored messages of a conversation, loaded page by page from the newest. */
export class MessageHistory {
  readonly #source: ConversationSource;
  #messages: readonly ShownMessage[] = [];
  #oldestSequence: number | undefined;
  #hasOlder = false;
  #loading: Promise<void> | undefined;

  constructor(source: ConversationSource) {
    this.#source = source;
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

  /** Reloads the newest messages, keeping as many as were loaded before, up to one page. */
  async read(): Promise<void> {
    const limit = Math.min(Math.max(pageSize, this.#messages.length), maxPageSize);
    const page = await this.#source.listMessages({ limit });
    this.#messages = page.messages;
    this.#oldestSequence = page.oldestSequence ?? undefined;
    this.#hasOlder = page.hasMoreBefore;
  }

  loadOlder(limit = pageSize): Promise<void> {
    this.#loading ??= this.#loadOlder(limit).finally(() => (this.#loading = undefined));
    return this.#loading;
  }

  /** Loads older pages until the message is included. Returns false if it no longer exists. */
  async loadUntil(messageId: string): Promise<boolean> {
    const message = await this.#source.getMessage(messageId);
    if (!message) return false;
    while (this.#hasOlder && message.sequence < (this.#oldestSequence ?? 0)) {
      await this.loadOlder(maxPageSize);
    }
    return true;
  }

  /** Loads the content of a message that was too large to be included in its page. */
  async loadOmitted(messageId: string): Promise<void> {
    const whole = await this.#source.getMessage(messageId);
    if (!whole) return;
    this.#messages = this.#messages.map((message) => (message.id === messageId ? whole : message));
  }

  /** Appends messages. If one already exists, the turn was replayed, so it and all later ones are replaced. */
  append(...added: ShownMessage[]): void {
    const ids = new Set(added.map(({ id }) => id));
    const replaced = this.#messages.findIndex(({ id }) => ids.has(id));
    const kept = replaced === -1 ? this.#messages : this.#messages.slice(0, replaced);
    this.#messages = [...kept, ...added];
  }

  /** Puts a finished message in its place, or at the end if it is new. */
  settle(finished: ShownMessage): void {
    const index = this.#messages.findIndex(({ id }) => id === finished.id);
    this.#messages =
      index === -1 ? [...this.#messages, finished] : this.#messages.with(index, finished);
  }

  remove(messageId: string): void {
    this.#messages = this.#messages.filter(({ id }) => id !== messageId);
  }

  async #loadOlder(limit: number): Promise<void> {
    const beforeSequence = this.#oldestSequence;
    const page = await this.#source.listMessages({ limit, beforeSequence });
    // The history was reloaded in the meantime, so this page may not fit.
    if (this.#oldestSequence !== beforeSequence) return;
    this.#messages = [...page.messages, ...this.#messages];
    this.#oldestSequence = page.oldestSequence ?? beforeSequence;
    this.#hasOlder = page.hasMoreBefore;
  }
}
