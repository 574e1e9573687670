import type { ContentBlock, MessageStreamEvent, ModelUsage } from './messages.ts';

/**
 * Lists the messages exchanged with the agent SDK. The host's other engines emit the same records and
 * transcripts store them, which is why the fields use snake case.
 */
export type SdkMessage =
  | SdkUserMessage
  | SdkAssistantMessage
  | SdkStreamEvent
  | SdkSystemMessage
  | SdkResultMessage
  | SdkCommandLifecycle
  | SdkPromptSuggestion;

interface InSession {
  uuid?: string;
  session_id?: string;
}

interface InConversation extends InSession {
  /** The tool call that launched the sub-agent to which the message belongs; null in the main agent. */
  parent_tool_use_id: string | null;
  parentUuid?: string | null;
  timestamp?: string;
}

export interface SdkUserMessage extends InConversation {
  type: 'user';
  message: { role: 'user'; content: string | ContentBlock[] };
  /** True if the SDK wrote the message and not the user. */
  isSynthetic?: boolean;
  /** The complete result of a tool, of which the model sees only the text in `message`. */
  tool_use_result?: unknown;
  origin?: { kind: string };
  /** Data that the caller attaches to the message. The model does not see it. */
  custom_context?: Record<string, unknown>;
}

export interface SdkAssistantMessage extends InConversation {
  type: 'assistant';
  message: { role: 'assistant'; content: ContentBlock[]; stop_reason?: string | null };
}

/** Carries one event of the assistant message that is streaming. The complete message follows. */
export interface SdkStreamEvent extends InConversation {
  type: 'stream_event';
  event: MessageStreamEvent;
}

export interface SdkResultMessage extends InSession {
  type: 'result';
  /** Set if the turn did not answer the user but a message of the SDK, such as a task notification. */
  origin?: { kind: string };
  /** "success", "error", "error_max_turns" or another kind of failure. */
  subtype: string;
  is_error: boolean;
  duration_ms: number;
  num_turns: number;
  /** The final text. */
  result?: string;
  usage?: ModelUsage;
  errors?: string[];
  /** Either "interrupted" or the kind of failure. */
  terminal_reason?: string;
  error_source?: SdkFailureSource;
  /** Engines that classify their own failures put a record here that `isEngineFailure` accepts. */
  engine_failure?: unknown;
  /** The next six fields repeat what a child-process engine said about its error. */
  engine_error_code?: string;
  engine_error_category?: string;
  engine_error_action?: string;
  engine_error_scope?: string;
  retryable?: boolean;
  retry_after_ms?: number;
  stop_reason?: string | null;
}

/** Holds the codes that the model's server or the operating system gave with a failure. */
export interface SdkFailureSource {
  /** A numeric code of the gateway, or a system code such as "ECONNREFUSED". */
  code?: number | string;
  type?: string;
  http_status?: number;
  request_id?: string;
  /** True if the user's own server failed, and not the gateway. */
  own_key?: boolean;
}

/** Reports the progress of a message that was sent into a running turn. */
export interface SdkCommandLifecycle extends InSession {
  type: 'command_lifecycle';
  command_uuid: string;
  state: 'started' | 'completed' | 'cancelled';
}

export interface SdkPromptSuggestion extends InSession {
  type: 'prompt_suggestion';
  suggestion: string;
}

export type SdkSystemMessage = InSession & { type: 'system' } & (
    | { subtype: 'task_started'; task_id: string }
    | { subtype: 'task_updated'; task_id: string; patch: { status?: string } }
    | SdkTaskNotification
    | { subtype: 'background_tasks_changed'; tasks: { task_id: string }[] }
    | SdkCompaction
  );

export interface SdkTaskNotification {
  subtype: 'task_notification';
  task_id: string;
  tool_use_id?: string;
  status: 'completed' | 'failed' | 'stopped';
  summary?: string;
  task_type?: string;
  workflow_name?: string;
  prompt?: string;
  tools?: string[];
  last_tool_name?: string;
  output_file?: string;
  usage?: Record<string, unknown>;
}

/**
 * Reports that the history is being replaced by a summary. A compaction that the user requested ends with the
 * turn's result; an automatic one ends with a second message of this kind.
 */
export interface SdkCompaction {
  subtype: 'compaction';
  compaction_id: string;
  status: 'in-progress' | 'completed' | 'failed' | 'cancelled';
  summary?: string;
  error?: string;
}
