import { backoffDelay } from '#shared/async/backoff.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SpaceCommand, SpaceCommandResult } from '#shared/spaces/conversation.ts';
import type { OutgoingSpaceMessage } from '#shared/spaces/watch.ts';
import type { CommandChannel } from '../commands/command-channel.ts';
import type { ConversationAddress } from '../conversation/conversation-reader.ts';
import type { OutboxStore, StoredSend } from './outbox-store.ts';

export type SendCommand = Extract<SpaceCommand, { kind: 'send' }>;

/** "UNKNOWN" means that no answer has arrived yet. The outbox goes on asking. */
export type SendOutcome = Omit<SpaceCommandResult, 'status'> & {
  status: SpaceCommandResult['status'] | 'UNKNOWN';
};

interface Deps {
  store: Pick<OutboxStore, 'read' | 'save' | 'remove'>;
  commands: Pick<CommandChannel, 'send' | 'find'>;
  /** A message that is older is not sent by itself any more, because the user may have said it in another way. */
  retryWindowMs: number;
  firstRetryMs?: number;
  log: Pick<CategoryLogger, 'warn'>;
}

const notDelivered = 'NOT_DELIVERED';
/** The service's answer about a space to which the user does not belong. */
const notMember = 'not_found';
const maxRetryMs = 60_000;

/**
 * Delivers the messages of one identity in their order, each once. After a lost answer, the service is asked for the message
 * before anything is sent again.
 */
export class Outbox {
  readonly #deps: Deps;
  readonly #conversations = new KeyedMutex();
  /** The messages that have arrived since the conversation was last read. Each has the id of its command there. */
  #arrived: StoredSend[] = [];
  /** The messages that were dropped although they had not arrived. */
  readonly #lost = new Set<string>();
  #retry: NodeJS.Timeout | undefined;
  #failures = 0;
  #isDisposed = false;
  /** Emits the id of a conversation whose outgoing messages have changed. */
  readonly changed = new Emitter<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
    // What an earlier run was sending may have arrived.
    for (const message of deps.store.read())
      if (message.status === 'sending') deps.store.save({ ...message, status: 'unknown' });
  }

  list(conversationId: string): OutgoingSpaceMessage[] {
    const isHere = (message: StoredSend): boolean => message.conversationId === conversationId;
    return [
      ...this.#arrived.filter(isHere).map((message) => ({
        ...describe(message),
        status: 'sent' as const,
        messageId: message.commandId,
      })),
      ...this.#deps.store.read().filter(isHere).map(describe),
    ];
  }

  /** Stores the message and delivers it after those before it. */
  async send(address: ConversationAddress, command: SendCommand): Promise<SendOutcome> {
    const { commandId } = command;
    const { spaceId, conversationId } = address;
    const message = { commandId, spaceId, conversationId, command, createdAt: Date.now() };
    this.#lost.delete(commandId);
    if (!this.#findStored(commandId))
      this.#save({ ...message, status: 'sending', errorCode: null });
    await this.#deliver(conversationId);
    return this.#outcomeOf(commandId);
  }

  /** Sends a message again that was not delivered. */
  async resend(commandId: string): Promise<SendOutcome> {
    const message = this.#find(commandId, 'failed');
    this.#save({ ...message, status: 'sending', errorCode: null, createdAt: Date.now() });
    await this.#deliver(message.conversationId);
    return this.#outcomeOf(commandId);
  }

  /** Asks now for a message whose answer was lost. */
  async recover(commandId: string): Promise<SendOutcome> {
    await this.#deliver(this.#find(commandId, 'unknown').conversationId);
    return this.#outcomeOf(commandId);
  }

  discard(commandId: string): void {
    const { conversationId } = this.#find(commandId, 'failed');
    this.#deps.store.remove(commandId);
    this.changed.emit(conversationId);
  }

  /** Delivers everything that waits, for example because the connection is back. Never rejects. */
  async settle(): Promise<void> {
    try {
      const waiting = this.#deps.store.read().filter(({ status }) => status !== 'failed');
      const conversationIds = new Set(waiting.map(({ conversationId }) => conversationId));
      await Promise.all([...conversationIds].map((id) => this.#deliver(id)));
    } catch (error) {
      this.#deps.log.warn('Failed to deliver messages', { error: errorMessage(error) });
    }
  }

  /** Drops the messages that the pages have from the conversation itself, also if their answers were lost. */
  noteRead(messageIds: ReadonlySet<string>): void {
    this.#drop(({ commandId }) => messageIds.has(commandId));
  }

  /** Drops the messages to a space that the user has left. */
  forgetSpace(spaceId: string): void {
    for (const { commandId } of this.#drop((message) => message.spaceId === spaceId))
      this.#lost.add(commandId);
  }

  dispose(): void {
    this.#isDisposed = true;
    clearTimeout(this.#retry);
  }

  #deliver(conversationId: string): Promise<void> {
    return this.#conversations.run(conversationId, async () => {
      for (const message of this.#deps.store.read()) {
        if (message.conversationId !== conversationId || message.status === 'failed') continue;
        if (this.#isDisposed) return;
        const result = await this.#settleMessage(message);
        // The pages have read it in the meantime.
        if (!this.#findStored(message.commandId)) continue;
        if (!result) {
          this.#save({ ...message, status: 'unknown' });
          // A later message must not overtake this one.
          return this.#scheduleRetry();
        }
        this.#failures = 0;
        if (result.code === notMember) return this.forgetSpace(message.spaceId);
        if (result.status === 'FAILED') {
          this.#save({ ...message, status: 'failed', errorCode: result.code ?? 'INVALID' });
          continue;
        }
        this.#arrived.push(message);
        this.#deps.store.remove(message.commandId);
        this.changed.emit(conversationId);
      }
    });
  }

  async #settleMessage(message: StoredSend): Promise<SpaceCommandResult | undefined> {
    const { commands, retryWindowMs } = this.#deps;
    const { spaceId, commandId, command, status, createdAt } = message;
    if (status === 'unknown') {
      const found = await commands.find(spaceId, commandId);
      if (found !== null) return found;
    }
    // This may also hold for a message that has waited behind others.
    if (Date.now() - createdAt > retryWindowMs)
      return { commandId, status: 'FAILED', code: notDelivered };
    return commands.send(spaceId, command);
  }

  /** Returns the dropped messages whose delivery was not settled. */
  #drop(isDropped: (message: StoredSend) => boolean): StoredSend[] {
    const unsettled = this.#deps.store.read().filter(isDropped);
    for (const { commandId } of unsettled) this.#deps.store.remove(commandId);
    const arrived = this.#arrived.filter(isDropped);
    this.#arrived = this.#arrived.filter((message) => !isDropped(message));
    for (const { conversationId } of [...unsettled, ...arrived]) this.changed.emit(conversationId);
    return unsettled;
  }

  #scheduleRetry(): void {
    if (this.#isDisposed) return;
    clearTimeout(this.#retry);
    const { firstRetryMs: firstMs = 2000 } = this.#deps;
    const delayMs = backoffDelay(this.#failures++, { firstMs, maxMs: maxRetryMs });
    this.#retry = setTimeout(() => void this.settle(), delayMs).unref();
  }

  #outcomeOf(commandId: string): SendOutcome {
    if (this.#lost.has(commandId)) return { commandId, status: 'FAILED', code: notMember };
    const waiting = this.#findStored(commandId);
    if (!waiting) return { commandId, status: 'SUCCEEDED', messageId: commandId };
    if (waiting.status !== 'failed') return { commandId, status: 'UNKNOWN' };
    return { commandId, status: 'FAILED', code: waiting.errorCode ?? undefined };
  }

  #find(commandId: string, status: StoredSend['status']): StoredSend {
    const found = this.#findStored(commandId);
    if (found?.status !== status) throw new CodedError('OUTGOING_MESSAGE_NOT_FOUND');
    return found;
  }

  #findStored(commandId: string): StoredSend | undefined {
    return this.#deps.store.read().find((message) => message.commandId === commandId);
  }

  #save(message: StoredSend): void {
    this.#deps.store.save(message);
    this.changed.emit(message.conversationId);
  }
}

function describe({
  conversationId,
  command,
  status,
  errorCode,
  createdAt,
}: StoredSend): OutgoingSpaceMessage {
  const { kind: _kind, ...message } = command;
  return { ...message, conversationId, status, createdAt, ...(errorCode && { code: errorCode }) };
}
