import type { CollaborationStatus, WatchNotice } from '#shared/spaces/watch.ts';
import type {
  CollaborationTransport,
  MessageChange,
  ReadPage,
  WatchObserver,
} from './watch-transport.ts';

export const ready: CollaborationStatus = { contextId: 'x', phase: 'ready', isLive: true };

export const testMessage = (
  sequence: number,
  text: string,
  revision = sequence,
): MessageChange => ({
  messageId: `m${sequence}`,
  conversationId: 'c',
  spaceId: 's',
  replyTo: null,
  threadId: null,
  sequence,
  revision,
  sender: { kind: 'member', id: 'robin', name: 'Robin' },
  contentType: 'text/plain',
  text,
  files: [],
  visibility: 'active',
  reactions: [],
  createdAt: '2026-12-29T10:00:00.000Z',
});

/** A main process with one conversation, which tests change. */
export class TestTransport {
  status = ready;
  messages: MessageChange[] = [];
  /** Each request, by the name of its operation. */
  readonly requests: string[] = [];
  /** Fails the next requests. */
  readonly failures: unknown[] = [];
  readonly contexts = new Set<WatchObserver<CollaborationStatus>>();
  readonly invalidations = new Set<WatchObserver<WatchNotice>>();

  readonly transport: CollaborationTransport = {
    onContextChanged: (observer) => {
      this.requests.push('connect');
      this.contexts.add(observer);
      return { unsubscribe: () => void this.contexts.delete(observer) };
    },
    getStatus: () => this.#answer('status', () => this.status),
    onInvalidated: (_input, observer) => {
      this.invalidations.add(observer);
      return { unsubscribe: () => void this.invalidations.delete(observer) };
    },
    onStateChanged: () => ({ unsubscribe() {} }),
    listMessages: ({ limit, afterRevision }) =>
      this.#answer(afterRevision === undefined ? 'list' : `list after ${afterRevision}`, () => {
        const isNew = ({ revision }: MessageChange): boolean => revision > (afterRevision ?? 0);
        return this.#toPage(this.messages.filter(isNew).slice(-limit));
      }),
    readMessageWindow: ({ before, limit }) =>
      this.#answer(`before ${before}`, () =>
        this.#toPage(this.messages.filter(({ sequence }) => sequence < before).slice(-limit)),
      ),
    restoreMessageWindow: ({ from }) =>
      this.#answer(`from ${from}`, () =>
        this.#toPage(this.messages.filter(({ sequence }) => sequence >= from)),
      ),
    getAskHumanView: ({ contextId, cardId }) =>
      this.#answer('question', () => ({ contextId, cardId, isOpen: true })),
    readAttention: ({ contextId }) => this.#answer('attention', () => ({ contextId, unread: [] })),
    stopMessage: async ({ contextId, commandId }) => ({
      contextId,
      commandId,
      status: 'SUCCEEDED',
    }),
    removeMessage: async ({ contextId, commandId, messageId }) => {
      this.messages = this.messages.map((message) =>
        message.messageId === messageId
          ? { ...message, visibility: 'removed', revision: this.revision + 1 }
          : message,
      );
      return { contextId, commandId, status: 'SUCCEEDED' };
    },
  };

  get revision(): number {
    return Math.max(0, ...this.messages.map(({ revision }) => revision));
  }

  /** Tells the page of a changed status. */
  announce(status: CollaborationStatus): void {
    this.status = status;
    for (const observer of this.contexts) observer.next(status);
  }

  invalidate(change: Partial<WatchNotice> = {}): void {
    const contextId = this.status.contextId ?? '';
    const notice = { contextId, subscriptionId: 's', revision: 1, fullRefresh: false };
    for (const observer of this.invalidations)
      observer.next({ ...notice, scopes: ['messages'], ...change });
  }

  async #answer<Result>(name: string, read: () => Result): Promise<Result> {
    this.requests.push(name);
    if (this.failures.length > 0) throw this.failures.shift();
    return read();
  }

  #toPage(messages: MessageChange[]): ReadPage {
    const oldest = messages[0]?.sequence ?? 1;
    return {
      contextId: this.status.contextId ?? '',
      conversationId: 'c',
      revision: this.revision,
      messages,
      hasMoreBefore: this.messages.some(({ sequence }) => sequence < oldest),
      assistant: { state: 'idle', messageId: null, queuedMessageIds: [] },
    };
  }
}
