import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { SaveUpload } from '#renderer/platform/composer/attach-files.ts';
import type { PreviewReference } from '#renderer/platform/annotations/reference.ts';
import type { OutgoingMessage } from '#renderer/platform/composer/message-parts.ts';
import type { AnswerTarget, FeedbackScene } from '#renderer/platform/workbench/feedback-targets.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { InteractionResponse, PendingInteraction } from '#shared/chat-session/interactions.ts';
import type { FollowUpMode, TurnInputQueueSnapshot } from '#shared/chat-session/turn-queue.ts';
import type { ChatWindowPayloads, StreamingSnapshot } from '#shared/chat-session/window-events.ts';

/** A conversation event, with its channel. */
export type ConversationEvent = {
  [Channel in keyof ChatWindowPayloads]: { channel: Channel; event: ChatWindowPayloads[Channel] };
}[keyof ChatWindowPayloads];

interface PageRequest {
  limit: number;
  /** Absent for the newest messages. */
  beforeSequence?: number;
}

interface MessagePage {
  messages: StoredMessage[];
  hasMoreBefore: boolean;
  oldestSequence: number | null;
}

/**
 * Says where a conversation comes from and what the user can do with it. The conversation's view does not offer what a
 * source leaves out.
 */
export interface ConversationSource {
  /** The id that the conversation's events carry. */
  readonly subChatId: string;
  /**
   * True for a task of this computer. Only there the window reaches the files, the models, the permissions and the
   * protected secrets of the conversation.
   */
  readonly isLocal?: boolean;
  /** Returns the running answer, if any. It is called before `listMessages`, so that nothing is missed between them. */
  getSnapshot: () => Promise<StreamingSnapshot | null>;
  listMessages: (page: PageRequest) => Promise<MessagePage>;
  getMessage: (messageId: string) => Promise<StoredMessage | null>;
  /** Returns the ids of the messages that contain the text, oldest first. */
  findMessages: (text: string) => Promise<string[]>;
  /** Passes on the events until it is disposed. */
  follow: (receive: (event: ConversationEvent) => void) => Dispose;
  /** Resolves once the message is stored. Without it, the conversation can only be read. */
  send?: (message: OutgoingMessage) => Promise<unknown>;
  /** Stores an attachment that is not a file yet. Without it, messages have no attachments. */
  saveUpload?: SaveUpload;
  stop?: (turnId: string) => Promise<unknown>;
  /** Opens a file that an answer has produced elsewhere, at the given annotation. */
  openFile?: (path: string, focused?: PreviewReference) => Promise<void>;
  /** Saves such a file where the user chooses. */
  saveFile?: (path: string) => Promise<void>;
  /** Returns how the feedback service names an answer, if it takes feedback on it. A local answer needs no other name. */
  findFeedbackTarget?: (messageId: string, scene: FeedbackScene) => AnswerTarget | undefined;
  /** True if messages can carry annotations. Those of a local task always can. */
  hasAnnotations?: boolean;
  /** Stands in the empty message box while the agent works. */
  busyPlaceholder?: string;
  /** True if the agent has no mode in which it only plans. */
  hasOneMode?: boolean;
  interactions?: InteractionSource;
  queue?: QueueSource;
  /** What could follow the last answer. The view of a local task finds it by itself. */
  suggestion?: SuggestionSource;
}

/** The open questions and approvals. */
interface InteractionSource {
  list: () => Promise<readonly PendingInteraction[]>;
  /** Returns false if the interaction was settled elsewhere. */
  respond: (response: InteractionResponse) => Promise<boolean>;
  /** Keeps a question from being answered automatically. */
  stopCountdown: (question: { toolUseId: string }) => Promise<unknown>;
}

interface SuggestionSource {
  /** Returns null if no next message is obvious. */
  get: () => Promise<string | null>;
  /** Hides the suggestion for good. */
  dismiss: () => Promise<unknown>;
}

/** The messages that wait for their turn. */
interface QueueSource {
  get: () => Promise<TurnInputQueueSnapshot>;
  resume: () => Promise<unknown>;
  remove: (id: string) => Promise<unknown>;
  sendNow?: (id: string) => Promise<unknown>;
  /** Hands the message to the running turn. Returns false if that no longer takes it. */
  steer?: (id: string) => Promise<boolean>;
  reorder?: (order: { ids: string[]; queueVersion: number }) => Promise<unknown>;
  setFollowUpMode?: (mode: FollowUpMode) => Promise<unknown>;
}
