import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import type { ExecutionWorkspaceContext } from '#shared/chat-session/workspace-context.ts';
import type { ContentImage } from '#shared/messages/media-parts.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';

/** Says how a session was obtained: an open runtime, a new runtime on a stored transcript, or a new session. */
export type LaunchKind = 'reuse' | 'resume' | 'create';

/** The engine session that a message is prepared for. */
export interface PreparedSession {
  sessionId: string;
  cwd: string;
  harness: ModelExecutionHarness;
  launchKind?: LaunchKind;
}

/** Learns what becomes of a prepared message. */
export interface MessageDelivery {
  /** Called once the engine has the message. */
  onSubmitted?: () => void;
  /** Called if the engine then goes on in a new session, which lacks the reminders of earlier messages. */
  onSessionReplaced?: () => void;
}

export interface TurnPrepareContext {
  chatId: string;
  subChatId: string;
  /** False if a schedule, a notice or another task wrote the message. */
  hasUserInput: boolean;
  messageId: string;
  /** True if the message has been sent before. The session has forgotten it since. */
  isRepeated: boolean;
  parts: readonly UserMessagePart[];
  session: PreparedSession;
  policy: TurnPolicy;
  workspace: ExecutionWorkspaceContext | undefined;
  signal: AbortSignal;
  followDelivery: (delivery: MessageDelivery) => void;
}

/** What a hook adds to a message for the agent only. */
export interface TurnPreparation {
  reminderText?: string;
  /** They come before the message, in this order. */
  images?: readonly ContentImage[];
}

/** Runs before the message of a new turn goes to the agent, and may add to it. If it throws, the turn fails. */
export type TurnPrepareHook = (context: TurnPrepareContext) => Promise<TurnPreparation>;

/**
 * Explains to the agent what a message mentions. It also runs for a message that joins a running turn, which stays in the
 * queue if the hook throws.
 */
export type MentionHook = (
  message: Pick<TurnPrepareContext, 'subChatId' | 'parts' | 'policy'>,
) => Promise<Pick<TurnPreparation, 'reminderText'>>;
