import type { ConversationScope, WatchNotice } from '#shared/spaces/watch.ts';
import {
  type CollaborationClientError,
  createGuardFailure,
  toCollaborationCommandError,
} from './collaboration-client-error.ts';
import { ConversationMessages, type ConversationState } from './conversation-messages.ts';
import type { Watch, WatchClient } from './watch.ts';
import type { ReadPage } from './watch-transport.ts';

export interface ConversationWatchOptions {
  conversationId: string;
  /** Saves the main process from looking for the space. */
  spaceId?: string;
  /** The whole conversation by default. */
  scope?: ConversationScope;
  /** How many of the newest messages are shown, up to 100. */
  limit?: number;
  onUpdate: (state: ConversationState) => void;
  onError?: (error: CollaborationClientError) => void;
}

interface Reading {
  page: ReadPage;
  /** False if the page has only what has changed. */
  isWhole: boolean;
}

const defaultLimit = 50;
const relevantScopes = ['messages', 'cards', 'status'];

/** Shows the newest messages of a conversation. */
export class ConversationWatch implements Watch {
  readonly kind: 'conversation' | 'window' = 'conversation';
  readonly options: Readonly<ConversationWatchOptions>;
  disposed = false;
  protected readonly client: WatchClient;
  protected readonly ending = new AbortController();
  protected readonly messages = new ConversationMessages();
  /** True if the changes since the last reading do not suffice. */
  #needsWhole = false;

  constructor(client: WatchClient, options: ConversationWatchOptions) {
    this.client = client;
    this.options = options;
  }

  get threadId(): string | undefined {
    const { scope } = this.options;
    return scope?.kind === 'thread' ? scope.threadId : undefined;
  }

  invalidatedBy({ fullRefresh, scopes, conversationIds }: WatchNotice): boolean {
    if (fullRefresh) this.#needsWhole = true;
    const isMeant = !conversationIds || conversationIds.includes(this.options.conversationId);
    return fullRefresh || (isMeant && scopes.some((scope) => relevantScopes.includes(scope)));
  }

  async read(contextId: string, signal: AbortSignal): Promise<Reading> {
    const { state } = this.messages;
    if (this.#needsWhole || state?.contextId !== contextId)
      return { page: await this.readWhole(contextId, signal), isWhole: true };
    const { revision: afterRevision } = state;
    return { page: await this.list({ contextId, afterRevision }, signal), isWhole: false };
  }

  validate(result: unknown, contextId: string): void {
    this.validatePage((result as Reading).page, contextId);
  }

  apply(result: unknown): void {
    const { page, isWhole } = result as Reading;
    if (isWhole) this.messages.replace(page);
    else if (!this.messages.merge(page, this.keptMessages)) {
      this.#needsWhole = true;
      throw createGuardFailure('conversation_mismatch');
    }
    this.#needsWhole = false;
    this.show();
  }

  fail(error: CollaborationClientError): void {
    if (!this.disposed) this.options.onError?.(error);
  }

  notifyResume(): void {
    this.client.resumeWatches();
  }

  dispose(): void {
    if (this.disposed) return;
    this.disposed = true;
    this.ending.abort();
    this.client.removeWatch(this);
  }

  protected validatePage(page: ReadPage, contextId: string): void {
    if (page.contextId !== contextId) throw createGuardFailure('view_context_mismatch');
    if (page.conversationId !== this.options.conversationId)
      throw createGuardFailure('conversation_mismatch');
  }

  protected get keptMessages(): number {
    return this.options.limit ?? defaultLimit;
  }

  protected readWhole(contextId: string, signal: AbortSignal): Promise<ReadPage> {
    return this.list({ contextId }, signal);
  }

  protected address(contextId: string) {
    const { conversationId, spaceId } = this.options;
    return { contextId, conversationId, spaceId, threadId: this.threadId };
  }

  protected show(): void {
    const { state } = this.messages;
    if (state && !this.disposed) this.options.onUpdate(state);
  }

  private list(
    { contextId, afterRevision }: { contextId: string; afterRevision?: number },
    signal: AbortSignal,
  ): Promise<ReadPage> {
    const { limit = defaultLimit } = this.options;
    const request = { ...this.address(contextId), limit, afterRevision };
    return this.client.transport.listMessages!(request, signal);
  }
}

/** Shows a conversation from its newest message back to the oldest one that the user has scrolled to. */
export class MessageWindowWatch extends ConversationWatch {
  override readonly kind = 'window';
  #loading: Promise<void> | undefined;

  /** Loads the messages before the oldest one. Throws a `CollaborationClientError` if that fails. */
  loadOlder(): Promise<void> {
    this.#loading ??= this.#loadOlder().finally(() => (this.#loading = undefined));
    return this.#loading;
  }

  protected override get keptMessages(): number {
    return Infinity;
  }

  protected override readWhole(contextId: string, signal: AbortSignal): Promise<ReadPage> {
    const from = this.messages.oldestSequence;
    if (from === undefined) return super.readWhole(contextId, signal);
    return this.client.transport.restoreMessageWindow!(
      { ...this.address(contextId), from },
      signal,
    );
  }

  async #loadOlder(): Promise<void> {
    const { state, oldestSequence: before } = this.messages;
    if (!state?.hasMoreBefore || before === undefined) return;
    const { contextId } = state;
    const { limit = defaultLimit } = this.options;
    const request = { ...this.address(contextId), limit, before };
    try {
      const page = await this.client.bounded(
        (signal) => this.client.transport.readMessageWindow!(request, signal),
        this.ending.signal,
      );
      this.validatePage(page, contextId);
      if (this.messages.state?.contextId !== contextId) return;
      this.messages.prepend(page);
      this.show();
    } catch (error) {
      throw toCollaborationCommandError(error);
    }
  }
}
