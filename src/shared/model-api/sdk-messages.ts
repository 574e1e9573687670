import type { ContentBlock, MessageStreamEvent, ModelUsage } from './messages.ts';

/**
 * What travels to and from the agent SDK, one record a message, in the order in which things happened.
 * The host's own engines write the same records, and transcripts keep them; hence the snake case.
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
  /** Written by the SDK itself and not by a person. */
  isSynthetic?: boolean;
  /** The complete result of a tool, of which the model sees only the text in `message`. */
  tool_use_result?: unknown;
  origin?: { kind: string };
}

export interface SdkAssistantMessage extends InConversation {
  type: 'assistant';
  message: { role: 'assistant'; content: ContentBlock[]; stop_reason?: string | null };
}

/** A piece of the assistant message that is being written. The whole message follows it. */
export interface SdkStreamEvent extends InConversation {
  type: 'stream_event';
  event: MessageStreamEvent;
}

export interface SdkResultMessage extends InSession {
  type: 'result';
  /** "success", "error", "error_max_turns" or another kind of failure. */
  subtype: string;
  is_error: boolean;
  duration_ms: number;
  num_turns: number;
  /** The final text. */
  result?: string;
  usage?: ModelUsage;
  errors?: string[];
  /** "interrupted", or what kind of failure it was. */
  terminal_reason?: string;
  error_source?: SdkFailureSource;
  /** From engines that judge their failures themselves: a record that `isEngineFailure` knows. */
  engine_failure?: unknown;
  stop_reason?: string | null;
}

/** What the model's server, or the system, said of a failure beside the words. */
export interface SdkFailureSource {
  /** A number of the gateway, or a code of the system such as "ECONNREFUSED". */
  code?: number | string;
  type?: string;
  http_status?: number;
  request_id?: string;
}

/** How far a message got that was sent into a running turn. */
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
 * The history is being replaced by a summary. One that the user asked for ends with the result of its
 * turn; one in the middle of a turn ends with a second message.
 */
export interface SdkCompaction {
  subtype: 'compaction';
  compaction_id: string;
  status: 'in-progress' | 'completed' | 'failed' | 'cancelled';
  summary?: string;
  error?: string;
}
