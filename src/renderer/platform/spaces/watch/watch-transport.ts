import type { AnswerChange } from '#main/lib/spaces/collaboration/conversation/answer-reader.ts';
import type {
  ConversationAddress,
  ConversationPage,
  MessageChange,
  QuestionState,
} from '#main/lib/spaces/collaboration/conversation/conversation-reader.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { SpaceCommandResult, SpacePush } from '#shared/spaces/conversation.ts';
import type { CollaborationStatus, WatchNotice } from '#shared/spaces/watch.ts';

export type { AnswerChange, ConversationAddress, MessageChange };

export interface WatchSubscription {
  unsubscribe: () => void;
}

export interface WatchObserver<Item> {
  next: (item: Item) => void;
  error: (error: unknown) => void;
  complete?: () => void;
}

interface InContext {
  contextId: string;
}

interface ConversationRequest extends InContext {
  conversationId: string;
  /** Absent if the page does not know the space. */
  spaceId?: string;
  threadId?: string;
}

export type ReadPage = ConversationPage & InContext;
type Subscribe<Input, Item> = (input: Input, observer: WatchObserver<Item>) => WatchSubscription;
type Read<Input, Result> = (input: Input, signal: AbortSignal) => Promise<Result>;

export interface MessageInput extends ConversationRequest {
  messageId: string;
  /** A UUID. A repetition with the same one has no further effect. */
  commandId: string;
}

export interface ReactionInput extends MessageInput {
  emoji: string;
  isSet: boolean;
}

export interface EditInput extends MessageInput {
  expectedRevision: number;
  text: string;
}

export interface RemovalInput extends MessageInput {
  expectedRevision?: number;
}

export type CommandResult = SpaceCommandResult & InContext;

/** A question is no longer open once somebody has answered it, or the assistant has stopped asking. */
export interface AskHumanView extends InContext, QuestionState {
  cardId: string;
}

export interface AttentionView extends InContext {
  unread: ConversationAddress[];
}

/** What the watch client asks of the main process. An older one may lack the optional operations. */
export interface CollaborationTransport {
  onContextChanged: (observer: WatchObserver<CollaborationStatus>) => WatchSubscription;
  getStatus: (signal: AbortSignal) => Promise<CollaborationStatus>;
  onInvalidated: Subscribe<InContext, WatchNotice>;
  onStateChanged: Subscribe<InContext, SpacePush>;
  listMessages?: Read<ConversationRequest & { limit: number; afterRevision?: number }, ReadPage>;
  readMessageWindow?: Read<ConversationRequest & { limit: number; before: number }, ReadPage>;
  restoreMessageWindow?: Read<ConversationRequest & { from: number }, ReadPage>;
  getAskHumanView: Read<
    InContext & { cardId: string; spaceId: string; turnId: string },
    AskHumanView
  >;
  readAttention: Read<InContext, AttentionView>;
  stopMessage?: (input: MessageInput) => Promise<CommandResult>;
  editMessage?: (input: EditInput) => Promise<CommandResult>;
  setMessageReaction?: (input: ReactionInput) => Promise<CommandResult>;
  removeMessage?: (input: RemovalInput) => Promise<CommandResult>;
}

/** The operations that remove a message. */
export type RemovalOperation = 'removeMessage';

export type CollaborationRouter = RpcApi['collaboration'];

/** Returns the transport over the procedures of the main process. */
export function createWatchTransport(router: CollaborationRouter): CollaborationTransport {
  const toHandlers = <Item>({ next, error, complete }: WatchObserver<Item>) => ({
    onData: next,
    onError: error,
    onComplete: () => complete?.(),
  });
  return {
    onContextChanged: (observer) =>
      router.onContextChanged.subscribe(undefined, toHandlers(observer)),
    getStatus: (signal) => router.status.query(undefined, { signal }),
    onInvalidated: (input, observer) => router.onInvalidated.subscribe(input, toHandlers(observer)),
    onStateChanged: (input, observer) =>
      router.onStateChanged.subscribe(input, toHandlers(observer)),
    listMessages: (input, signal) => router.listMessages.query(input, { signal }),
    readMessageWindow: (input, signal) => router.readMessageWindow.query(input, { signal }),
    restoreMessageWindow: (input, signal) => router.restoreMessageWindow.query(input, { signal }),
    getAskHumanView: (input, signal) => router.getAskHumanView.query(input, { signal }),
    readAttention: (input, signal) => router.readAttention.query(input, { signal }),
    stopMessage: (input) => router.stopMessage.mutate(input),
    editMessage: (input) => router.editMessage.mutate(input),
    setMessageReaction: (input) => router.setMessageReaction.mutate(input),
    removeMessage: (input) => router.removeMessage.mutate(input),
  };
}
