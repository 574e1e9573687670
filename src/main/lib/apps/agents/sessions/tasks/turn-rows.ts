import type { ExecutionIdentity } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import type {
  AgentContentRef,
  AgentInputItem,
  AgentResponse,
  AgentResponseStatus,
} from '../../response-model.ts';

type ResponseDetails = Partial<
  Pick<
    AgentResponse,
    | 'startedAt'
    | 'completedAt'
    | 'pendingInteraction'
    | 'incompleteDetails'
    | 'error'
    | 'context'
    | 'contentRefs'
  >
>;

export interface Lifecycle extends ResponseDetails {
  /** The messages of the conversation that the turn answers. */
  readonly userMessageIds: readonly string[];
  /** What the application has asked, until the conversation holds it as a message. */
  readonly unsubmittedInput?: readonly AgentInputItem[];
  readonly forkCheckpoint?: unknown;
}

/** A turn of a conversation as an application sees it: as the response to what somebody has asked there. */
export interface TaskTurn extends ExecutionIdentity {
  readonly id: string;
  readonly sessionId: string;
  /** 1 for the first turn of a session. */
  readonly ordinal: number;
  readonly status: AgentResponseStatus;
  /** The queued message that started the turn, if it was one. */
  readonly inputId: string | null;
  /** Names the lifetime of the service in which the turn was last active. */
  readonly runtimeEpoch: string;
  readonly lifecycle: Lifecycle;
  readonly assistantMessageIds: readonly string[];
  readonly createdAt: number;
  readonly updatedAt: number;
}

/** What an application asks, with what it adds for its own use. */
export interface TaskRequest {
  readonly input: readonly AgentInputItem[];
  readonly context?: unknown;
  readonly contentRefs?: readonly AgentContentRef[];
}

export interface NewTaskTurn extends ExecutionIdentity {
  readonly id: string;
  readonly sessionId: string;
  readonly inputId: string | null;
  readonly runtimeEpoch: string;
  readonly asked?: TaskRequest;
}

/** What an application has asked a conversation, under one request id. */
export interface TaskInput extends ExecutionIdentity {
  readonly inputId: string;
  readonly sessionId: string;
  readonly clientRequestId: string;
  readonly mode: 'followup' | 'steer';
  readonly requestDigest: string;
  /** The turn that was created for the input, or will be if it cannot join a running one. */
  readonly turnId: string;
  /** The running turn that has read it instead. */
  readonly acceptedTurnId?: string;
  readonly input: readonly AgentInputItem[];
}

export interface AdmittedInput extends TaskInput {
  /** A "prepared" input may or may not have reached the conversation. */
  readonly submissionStatus: 'prepared' | 'accepted';
}

export interface TurnRow {
  readonly id: string;
  readonly session_id: string;
  readonly chat_id: string;
  readonly sub_chat_id: string;
  readonly ordinal: number;
  readonly status: AgentResponseStatus;
  readonly input_id: string | null;
  readonly runtime_epoch: string;
  readonly lifecycle: string;
  readonly assistant_message_ids: string;
  readonly created_at: number;
  readonly updated_at: number;
}

export function toTurn(row: TurnRow): TaskTurn {
  return {
    id: row.id,
    sessionId: row.session_id,
    chatId: row.chat_id,
    subChatId: row.sub_chat_id,
    ordinal: row.ordinal,
    status: row.status,
    inputId: row.input_id,
    runtimeEpoch: row.runtime_epoch,
    lifecycle: JSON.parse(row.lifecycle) as Lifecycle,
    assistantMessageIds: JSON.parse(row.assistant_message_ids) as string[],
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}
