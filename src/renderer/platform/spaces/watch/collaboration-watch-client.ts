import { backoffDelay } from '#shared/async/backoff.ts';
import type { CollaborationStatus } from '#shared/spaces/watch.ts';
import type { SpacePush } from '#shared/spaces/conversation.ts';
import type { WatchDiagnostic } from '#shared/spaces/watch-diagnostic.ts';
import { readBounded } from './bounded-read.ts';
import { AskHumanViewWatch, type AskHumanOptions } from './ask-human-view-watch.ts';
import { type AttentionOptions, AttentionWatch } from './attention-watch.ts';
import {
  CollaborationClientError,
  isRetryable,
  toCollaborationCommandError,
} from './collaboration-client-error.ts';
import {
  assertAskHumanInput,
  assertReactionInput,
  assertSpaceCommandInput,
  assertWindowInput,
} from './command-input.ts';
import { type ConversationWatchOptions, MessageWindowWatch } from './conversation-watch.ts';
import { type ChangedConversation, ConversationWatchGroup } from './conversation-watch-group.ts';
import { normalizeRecovery, type RecoverySettings } from './recovery-settings.ts';
import { ClientSubscriptions } from './client-subscriptions.ts';
import type { Watch } from './watch.ts';
import { WatchDiagnostics } from './watch-diagnostics.ts';
import type {
  AskHumanView,
  CollaborationTransport,
  CommandResult,
  EditInput,
  MessageInput,
  ReactionInput,
  RemovalInput,
  RemovalOperation,
  WatchObserver,
  WatchSubscription,
} from './watch-transport.ts';

export interface WatchClientOptions {
  transport: CollaborationTransport;
  onDiagnostic?: (event: WatchDiagnostic) => void;
  recovery?: Partial<RecoverySettings>;
  /** How many watches can live at once. */
  maxWatchers?: number;
  maxSubscriptions?: number;
}

/** Follows the conversations of spaces for the views of one page. */
export class CollaborationWatchClient {
  readonly transport: CollaborationTransport;
  readonly settings: RecoverySettings;
  readonly diagnostics: WatchDiagnostics;
  foreground = true;
  readonly #maxWatchers: number;
  readonly #watches = new Set<Watch>();
  readonly #subscriptions: ClientSubscriptions;
  readonly #conversationGroup: ConversationWatchGroup;
  #isDisposed = false;
  #rawStateActive = false;
  /** Changes with each attempt to connect and with each failure. */
  #contextGeneration = 0;
  #contextSubscription: WatchSubscription | undefined;
  #contextController = new AbortController();
  #contextTimer: ReturnType<typeof setTimeout> | undefined;
  #contextAttempts = 0;
  #contextError: CollaborationClientError | undefined;
  #status: CollaborationStatus | undefined;
  /** Changes whenever a failure drops the status. */
  #statusVersion = 0;

  constructor({
    transport,
    onDiagnostic,
    recovery,
    maxWatchers = 16,
    maxSubscriptions = 32,
  }: WatchClientOptions) {
    if (onDiagnostic !== undefined && typeof onDiagnostic !== 'function')
      throw new CollaborationClientError('INVALID_CONFIG');
    this.transport = transport;
    this.settings = normalizeRecovery(recovery);
    this.diagnostics = new WatchDiagnostics(onDiagnostic);
    this.#maxWatchers = maxWatchers;
    this.#subscriptions = new ClientSubscriptions(maxSubscriptions);
    this.#conversationGroup = new ConversationWatchGroup(this, () => this.queryStatus());
    this.#connect();
  }

  /** Returns the last known status of the context. */
  get status(): CollaborationStatus | undefined {
    return this.#status;
  }

  /** Shows a conversation, and its older messages on demand. */
  watchMessageWindow(
    options: ConversationWatchOptions & Required<Pick<ConversationWatchOptions, 'scope'>>,
  ): MessageWindowWatch {
    this.#assertOpen();
    assertWindowInput(options);
    const { listMessages, readMessageWindow, restoreMessageWindow } = this.transport;
    if (!listMessages || !readMessageWindow || !restoreMessageWindow)
      throw new CollaborationClientError('HISTORY_PROTOCOL_UNSUPPORTED');
    return this.#register(() => new MessageWindowWatch(this, structuredCopy(options)), options);
  }

  /** Shows which spaces have news. */
  watchAttention(options: AttentionOptions): AttentionWatch {
    this.#assertOpen();
    return this.#register(() => new AttentionWatch(this, options));
  }

  /** Shows whether a question of the assistant still waits for an answer. */
  observeAskHuman(options: AskHumanOptions): AskHumanViewWatch {
    this.#assertOpen();
    assertAskHumanInput(options);
    if (typeof options.onUpdate !== 'function') throw new CollaborationClientError('INVALID_INPUT');
    return this.#register(() => new AskHumanViewWatch(this, { ...options }));
  }

  /** Opens a subscription that ends with the client. A failure of the observer ends it as well. */
  subscribe<Item>(
    start: (observer: Required<WatchObserver<Item>>) => WatchSubscription,
    observer: WatchObserver<Item>,
  ): WatchSubscription {
    this.#assertOpen();
    return this.#subscriptions.open(start, observer);
  }

  /** Passes on everything that the main process learns of the spaces. Only for a page without watches. */
  onStateChanged(
    input: { contextId: string },
    observer: WatchObserver<SpacePush>,
  ): WatchSubscription {
    if (this.#watches.size > 0 || this.#rawStateActive)
      throw new CollaborationClientError('BACKPRESSURE');
    this.#rawStateActive = true;
    const release = (): void => void (this.#rawStateActive = false);
    try {
      const subscription = this.subscribe<SpacePush>(
        (inner) => this.transport.onStateChanged(input, inner),
        {
          next: (push) => observer.next(push),
          error(error) {
            release();
            observer.error(error);
          },
          complete() {
            release();
            observer.complete?.();
          },
        },
      );
      return {
        unsubscribe() {
          release();
          subscription.unsubscribe();
        },
      };
    } catch (error) {
      release();
      throw error;
    }
  }

  stopMessage(input: MessageInput): Promise<CommandResult> {
    return this.#execute(input, this.transport.stopMessage);
  }

  editMessage(input: EditInput): Promise<CommandResult> {
    return this.#execute(input, this.transport.editMessage);
  }

  setMessageReaction(input: ReactionInput): Promise<CommandResult> {
    return this.#execute(input, this.transport.setMessageReaction, assertReactionInput);
  }

  removeMessage(operation: RemovalOperation, input: RemovalInput): Promise<CommandResult> {
    return this.#execute(input, this.transport[operation], assertSpaceCommandInput);
  }

  bounded<Result>(
    read: (signal: AbortSignal) => Promise<Result>,
    signal: AbortSignal,
  ): Promise<Result> {
    return readBounded(read, signal, this.settings.requestTimeoutMs);
  }

  /** In the background, nothing is connected anew. */
  setForeground(isForeground: boolean): void {
    if (this.#isDisposed || this.foreground === isForeground) return;
    this.foreground = isForeground;
    if (isForeground) this.notifyResume();
  }

  /** Connects again and reads everything, because changes may have been missed. */
  notifyResume(): void {
    if (this.#isDisposed || !this.foreground) return;
    this.#contextAttempts = 0;
    if (this.#contextSubscription) this.#conversationGroup.resume();
    else this.#connect();
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    this.diagnostics.dispose();
    this.#disconnect();
    this.#conversationGroup.dispose();
    this.#subscriptions.dispose();
    for (const watch of this.#watches) watch.dispose();
  }

  async queryStatus(): Promise<void> {
    const { signal } = this.#contextController;
    const version = this.#statusVersion;
    const status = await this.bounded((limit) => this.transport.getStatus(limit), signal);
    if (version === this.#statusVersion) this.acceptStatus(status);
  }

  acceptStatus(status: CollaborationStatus): void {
    if (this.#isDisposed) return;
    this.#status = status;
    this.#contextError = undefined;
    this.#contextAttempts = 0;
    const { contextId, phase } = status;
    const isDisabled = phase === 'disabled';
    if (contextId !== null) this.#conversationGroup.contextChanged(contextId);
    else
      this.#conversationGroup.contextUnavailable(
        isDisabled ? new CollaborationClientError('SPACES_DISABLED') : undefined,
      );
  }

  getAskHumanView(
    input: Parameters<CollaborationTransport['getAskHumanView']>[0],
    signal: AbortSignal,
  ): Promise<AskHumanView> {
    return this.transport.getAskHumanView(input, signal);
  }

  observeAttentionStage<Result>(
    watch: AttentionWatch,
    contextId: string,
    stage: string,
    step: () => Promise<Result>,
  ): Promise<Result> {
    return this.diagnostics.observeAttentionStage(watch, contextId, stage, step);
  }

  watchEntries(): Watch[] {
    return [...this.#watches];
  }

  removeWatch(watch: Watch): void {
    if (!this.#watches.delete(watch)) return;
    this.diagnostics.forget(watch);
    if (!this.#isDisposed) this.#conversationGroup.membersChanged();
  }

  resumeWatches(): void {
    this.notifyResume();
  }

  #connect(): void {
    if (this.#isDisposed || !this.foreground) return;
    this.#disconnect();
    const generation = this.#contextGeneration;
    const isCurrent = (): boolean => !this.#isDisposed && generation === this.#contextGeneration;
    const fail = (error: unknown): void => this.#failContext(error, generation);
    try {
      const subscription = this.transport.onContextChanged({
        next: (status) => {
          if (isCurrent()) this.acceptStatus(status);
        },
        error: fail,
        complete: () => fail(new CollaborationClientError('SUBSCRIPTION_CLOSED')),
      });
      if (!isCurrent()) return subscription.unsubscribe();
      this.#contextSubscription = subscription;
    } catch (error) {
      return fail(error);
    }
    const version = this.#statusVersion;
    this.queryStatus().catch((error: unknown) => {
      if (version === this.#statusVersion) fail(error);
    });
  }

  #disconnect(): void {
    this.#contextGeneration += 1;
    this.#contextSubscription?.unsubscribe();
    this.#contextSubscription = undefined;
    this.#contextController.abort();
    this.#contextController = new AbortController();
    clearTimeout(this.#contextTimer);
  }

  #failContext(failure: unknown, generation: number): void {
    if (this.#isDisposed || generation !== this.#contextGeneration) return;
    this.#disconnect();
    this.#status = undefined;
    this.#contextError = toCollaborationCommandError(failure);
    this.#statusVersion += 1;
    this.#conversationGroup.contextUnavailable(this.#contextError);
    const { maxAttempts, retryMinMs: firstMs, retryMaxMs: maxMs } = this.settings;
    if (!isRetryable(failure) || !this.foreground || this.#contextAttempts >= maxAttempts) return;
    const delayMs = backoffDelay(this.#contextAttempts++, { firstMs, maxMs });
    this.#contextTimer = setTimeout(() => this.#connect(), delayMs);
  }

  #register<NewWatch extends Watch>(
    create: () => NewWatch,
    { onError }: Pick<ConversationWatchOptions, 'onError'> = {},
  ): NewWatch {
    if (this.#rawStateActive || this.#watches.size >= this.#maxWatchers)
      throw new CollaborationClientError('BACKPRESSURE');
    const watch = create();
    this.#watches.add(watch);
    if (this.#contextError) {
      try {
        onError?.(this.#contextError);
      } catch {
        // The view is shown all the same.
      }
    }
    this.#conversationGroup.membersChanged();
    return watch;
  }

  async #execute<Input extends ChangedConversation>(
    given: Input,
    operation: ((input: Input) => Promise<CommandResult>) | undefined,
    assertInput: (input: Input) => void = () => {},
  ): Promise<CommandResult> {
    this.#assertOpen();
    const input = structuredClone(given);
    assertInput(input);
    if (!operation) throw new CollaborationClientError('MESSAGE_MUTATION_UNSUPPORTED');
    try {
      const result = await operation(input);
      const isOwn = !this.#isDisposed && result.contextId === input.contextId;
      if (isOwn && result.status === 'SUCCEEDED')
        this.#conversationGroup.refreshConversation(input, true);
      return result;
    } catch (error) {
      throw toCollaborationCommandError(error);
    }
  }

  #assertOpen(): void {
    if (this.#isDisposed) throw new CollaborationClientError('CLIENT_DISPOSED');
  }
}

/** Keeps later changes of the caller's object from changing what is watched. */
function structuredCopy(options: ConversationWatchOptions): ConversationWatchOptions {
  const { scope } = options;
  return { ...options, ...(scope && { scope: { ...scope } }) };
}
