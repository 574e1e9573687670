import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { isConnectionLost } from '#renderer/platform/rpc/error-classifiers.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { CountedLease } from '#shared/async/counted-lease.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { Space } from '#shared/spaces/records.ts';
import type { OutgoingSpaceMessage } from '#shared/spaces/watch.ts';
import type { ConversationState } from '../watch/conversation-messages.ts';
import type { CollaborationWatchClient } from '../watch/collaboration-watch-client.ts';

/** What the conversation needs to know of its space. */
export type ShownSpace = Pick<Space, 'id' | 'conversation_id' | 'kind'>;

export type SpaceDraft = Pick<
  OutgoingSpaceMessage,
  'commandId' | 'text' | 'files' | 'replyTo' | 'isForAssistant'
>;

/** What has become of a sent message. */
export interface SendOutcome {
  status: 'SUCCEEDED' | 'FAILED' | 'UNKNOWN';
  code?: string;
  messageId?: string;
}

export interface SpaceMessagesView {
  /** Absent while it loads. */
  state?: ConversationState;
  /** Why nothing new arrives at the moment. */
  error?: unknown;
  /** The user's messages that are not among those of the state yet. */
  outgoing: readonly OutgoingSpaceMessage[];
}

interface Deps {
  client: CollaborationWatchClient;
  rpc: Pick<
    RpcApi['collaboration'],
    'sendMessage' | 'resendMessage' | 'recoverMessage' | 'discardMessage' | 'onOutboxChanged'
  >;
  space: ShownSpace;
}

interface SendCallbacks {
  /** Called once the main process keeps the message. */
  onAccepted?: (commandId: string) => void;
  /** Called with what has become of the message. Without an outcome, nobody has received it. */
  onSettled?: (outcome: SendOutcome | undefined) => void;
}

const log = createPageLogger('SpaceMessages');
const pageSize = 50;

/** Follows the messages of a space, and those that the user has sent but the space has not received yet. */
export class SpaceMessages {
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  #outbox: readonly OutgoingSpaceMessage[] = [];
  #view: SpaceMessagesView = { outgoing: [] };
  /** Messages whose files are still being uploaded. */
  #preparing: readonly OutgoingSpaceMessage[] = [];
  #loadOlder: (() => Promise<unknown>) | undefined;
  #stop: Dispose = () => {};
  #stopOutbox: Dispose = () => {};
  readonly #lease = new CountedLease((isHeld) => {
    if (isHeld) this.#stop = this.#follow();
    else this.#stop();
  });

  readonly subscribe = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly getView = (): SpaceMessagesView => this.#view;

  /** Follows the conversation until all returned functions have been called. */
  open(): Dispose {
    return this.#lease.acquire();
  }

  /** Resolves to the conversation. Throws if it cannot be read. After an earlier failure, it is read again. */
  whenLoaded(): Promise<ConversationState> {
    const { state: known, error: earlier } = this.#view;
    if (!known && earlier !== undefined) {
      this.#view = { ...this.#view, error: undefined };
      this.#deps.client.notifyResume();
    }
    return new Promise((resolve, reject) => {
      const check = (): void => {
        const { state, error } = this.#view;
        if (!state && error === undefined) return;
        stop();
        if (state) resolve(state);
        else reject(error);
      };
      const stop = this.#changed.on(check);
      check();
    });
  }

  async loadOlder(): Promise<void> {
    await this.#loadOlder?.();
  }

  /**
   * Sends a message. Resolves once the main process keeps it until it is delivered. Throws "IM_SEND_FAILED" if the message has
   * been refused before.
   */
  async send(draft: SpaceDraft, { onAccepted, onSettled }: SendCallbacks = {}): Promise<void> {
    const { commandId } = draft;
    const { contextId, conversationId } = await this.whenLoaded();
    let failure: unknown;
    const settled: Promise<SendOutcome | undefined> = this.#deps.rpc.sendMessage
      .mutate({ contextId, spaceId: this.#deps.space.id, conversationId, ...draft })
      .catch((error: unknown) => {
        log.warn('Failed to send a message to a space', { error: errorMessage(error) });
        failure = error;
        return undefined;
      });
    const isKept = (): boolean => this.#outbox.some((each) => each.commandId === commandId);
    let stop: Dispose = () => {};
    const kept = new Promise<boolean>((resolve) => {
      stop = this.#changed.on(() => isKept() && resolve(true));
    });
    const ended = settled.then((outcome) => {
      onSettled?.(outcome);
      return outcome?.status === 'SUCCEEDED' || isKept();
    });
    const isAccepted = await Promise.race([kept, ended]).finally(() => stop());
    // The main process may keep the message although it has exited, so the message must be sent again under the same id.
    if (isConnectionLost(failure)) throw failure;
    if (!isAccepted) throw new CodedError('IM_SEND_FAILED');
    onAccepted?.(commandId);
  }

  /** Shows a message before it can be sent, until the returned function is called. */
  showPreparing(message: OutgoingSpaceMessage): Dispose {
    this.#preparing = [...this.#preparing, message];
    this.#update({});
    return () => {
      this.#preparing = this.#preparing.filter((each) => each !== message);
      this.#update({});
    };
  }

  /** Returns whether nobody knows what has become of a message. */
  isUnknown(commandId: string): boolean {
    return this.#outbox.some((each) => each.commandId === commandId && each.status === 'unknown');
  }

  /** Sends a message again that could not be delivered. */
  async resend(commandId: string): Promise<void> {
    const { contextId } = await this.whenLoaded();
    await this.#deps.rpc.resendMessage.mutate({ contextId, commandId });
  }

  /** Finds out what has become of a message whose delivery was interrupted. */
  async recover(commandId: string): Promise<void> {
    const { contextId } = await this.whenLoaded();
    await this.#deps.rpc.recoverMessage.mutate({ contextId, commandId });
  }

  async discard(commandId: string): Promise<void> {
    const { contextId } = await this.whenLoaded();
    await this.#deps.rpc.discardMessage.mutate({ contextId, commandId });
  }

  #follow(): Dispose {
    const { client, space } = this.#deps;
    let followedContextId: string | undefined;
    const watch = client.watchMessageWindow({
      conversationId: space.conversation_id,
      spaceId: space.id,
      scope: { kind: 'all' },
      limit: pageSize,
      onUpdate: (state) => {
        if (state.contextId !== followedContextId) this.#followOutbox(state);
        followedContextId = state.contextId;
        this.#update({ state, error: undefined });
      },
      onError: (error) => this.#update({ error }),
    });
    this.#loadOlder = () => watch.loadOlder();
    return () => {
      watch.dispose();
      this.#stopOutbox();
    };
  }

  #followOutbox({ contextId, conversationId }: ConversationState): void {
    this.#stopOutbox();
    const subscription = this.#deps.rpc.onOutboxChanged.subscribe(
      { contextId, conversationId },
      {
        onData: (messages) => {
          this.#outbox = messages;
          this.#update({});
        },
        // The context has ended, which the watch reports, too.
        onError: () => {},
      },
    );
    this.#stopOutbox = () => subscription.unsubscribe();
  }

  #update(change: Partial<SpaceMessagesView>): void {
    const { state } = { ...this.#view, ...change };
    const arrived = new Set(state?.messages.map(({ messageId }) => messageId));
    const kept = new Set(this.#outbox.map(({ commandId }) => commandId));
    const preparing = this.#preparing.filter(({ commandId }) => !kept.has(commandId));
    const outgoing = [...this.#outbox, ...preparing].filter(
      ({ messageId, commandId }) => !arrived.has(messageId ?? commandId),
    );
    this.#view = { ...this.#view, ...change, outgoing };
    this.#changed.emit();
  }
}
