import {
  fieldsOf,
  metadataOf,
  readEach,
  textOf,
} from '#main/lib/agent-engines/events/wire-values.ts';
import { projectEngineFailureToApiError } from '#main/lib/chat-sessions/sdk-events/api-error-projection.ts';
import { type PromptBlock, promptSchema, SESSION_METHOD } from '#shared/cloud-sessions/protocol.ts';
import type { TurnViewPart } from '#shared/cloud-tasks/turn-view-parts.ts';
import type { AgentEvent } from '#shared/embedded-apps/agent-event-records.ts';
import { type ToolDisplay, toolDisplaySchema } from '#shared/mcp/tool-display.ts';
import type { SessionEventOf } from '#shared/messages/session-events.ts';
import { classifySessionError } from '../connection/session-error.ts';
import { remoteArtifactUri } from './artifact-uris.ts';
import {
  type CloudConfirmation,
  type CloudPermission,
  type CloudQuestion,
  type ConfirmationClose,
  decodeCloudConfirmation,
  decodeCloudPermission,
  decodeCloudQuestion,
  decodeConfirmationClose,
  dovriMetadataOf,
  toolCallIdOf,
} from './interactions.ts';
import { cloudToolIdentity, planStateOf } from './tool-calls.ts';

/** An event of a session, from its history or live. */
export type CloudEvent = Pick<
  Extract<AgentEvent, { eventId: string }>,
  'eventId' | 'turnId' | 'createdAtMs' | 'method' | 'update' | 'result' | 'error' | 'raw'
>;

export interface ToolCallRecord {
  toolCallId: string;
  toolName?: string;
  toolIdentity?: string;
  display?: ToolDisplay;
  input?: unknown;
  /** The input as JSON. */
  inputText?: string;
  status?: string;
  /** The text of the result. */
  output?: string;
}

/** A request to the user. At most one of the three forms is set; without any, the window cannot show it. */
export interface InteractionRecord {
  /** The id of the request in the log, which an answer names. */
  requestId: string;
  question?: CloudQuestion;
  confirmation?: CloudConfirmation;
  permission?: CloudPermission;
  /** The option that stands for an answer to the questions. */
  answerOptionId?: string;
}

export type TurnError = NonNullable<CloudEvent['error']> & {
  /** Explains the failure as in other tasks. Absent if only the service's own message says what happened. */
  explanation?: SessionEventOf<'api-error'>;
};

type Content =
  | { kind: 'prompt'; prompt: readonly PromptBlock[] }
  /** What the user has sent into the running turn. */
  | { kind: 'addition'; prompt: readonly PromptBlock[] }
  | { kind: 'text' | 'reasoning'; text: string; messageId?: string }
  | { kind: 'file'; file: PromptBlock }
  | { kind: 'tool'; call: ToolCallRecord }
  | { kind: 'plan'; entries: Extract<TurnViewPart, { type: 'plan' }>['entries'] }
  | { kind: 'request'; interaction: InteractionRecord }
  | { kind: 'close'; close: ConfirmationClose }
  /** Ends the turn or the request with this id. */
  | { kind: 'response'; requestId: string; result: Record<string, unknown>; error?: TurnError }
  | { kind: 'unsupported' };

export type CloudRecord = Content & { eventId: string; turnId?: string; createdAt?: number };

/** Updates that say nothing about what the agent has written or done. */
const quietUpdates: unknown[] = [
  'available_commands_update',
  'compaction_update',
  'config_option_update',
  'current_mode_update',
  'session_info_update',
  'usage_update',
  // The prompt itself is in the log.
  'user_message_chunk',
];

/** Remembers what events mean, because a view is made again with each new event. */
const known = new WeakMap<CloudEvent, CloudRecord | null>();

/** Reads the events of a session. Leaves out those that a view does not show. */
export function decodeCloudRecords(events: readonly CloudEvent[]): CloudRecord[] {
  return events.flatMap((event) => {
    let record = known.get(event);
    if (record === undefined) {
      const content = decode(event);
      const { eventId, turnId, createdAtMs: createdAt } = event;
      record = content
        ? { ...content, eventId, turnId, ...(createdAt !== undefined && { createdAt }) }
        : null;
      known.set(event, record);
    }
    return record ?? [];
  });
}

function decode({ method, update, result, error, raw }: CloudEvent): Content | undefined {
  const requestId = typeof raw.id === 'string' || typeof raw.id === 'number' ? String(raw.id) : '';
  if (method === SESSION_METHOD.update) {
    const { sessionUpdate, content } = fieldsOf(update);
    // An engine repeats the prompt in such updates, which then name no message.
    const isAddition = dovriMetadataOf(raw.params).userMessageId !== undefined;
    if (sessionUpdate !== 'user_message_chunk' || !isAddition)
      return decodeUpdate(fieldsOf(update));
    const prompt = promptSchema.safeParse([content]).data;
    return prompt && { kind: 'addition', prompt };
  }
  if (method === SESSION_METHOD.ask)
    return { kind: 'request', interaction: decodeRequest(requestId, raw.params) };
  if (method === SESSION_METHOD.prompt) {
    const prompt = promptSchema.safeParse(fieldsOf(raw.params).prompt).data;
    return prompt ? { kind: 'prompt', prompt } : { kind: 'unsupported' };
  }
  if (method !== null || requestId === '') return undefined;
  const response = { kind: 'response' as const, requestId, result: fieldsOf(result) };
  return error ? { ...response, error: explainError(error) } : response;
}

function explainError(error: TurnError): TurnError {
  const { failure } = classifySessionError({ type: 'error', error }) ?? {};
  if (!failure || failure.kind === 'unknown') return error;
  const explanation = projectEngineFailureToApiError(failure);
  return explanation.errorKey === 'unknown' ? error : { ...error, explanation };
}

/** A file lies in the file store, which has paths, or on another computer. */
function isFileUri(uri: unknown): boolean {
  return !String(uri).includes('://') || remoteArtifactUri(uri) !== undefined;
}

function decodeUpdate(update: Record<string, unknown>): Content | undefined {
  const close = decodeConfirmationClose(update);
  if (close) return { kind: 'close', close };
  // A sub-agent reports to the agent, whose call shows that it works.
  if (fieldsOf(metadataOf(update)?.nuvikwork).childRun !== undefined) return undefined;
  const { sessionUpdate, content, messageId } = update;
  switch (sessionUpdate) {
    case 'agent_message_chunk':
    case 'agent_thought_chunk': {
      const { type, text } = fieldsOf(content);
      const kind = sessionUpdate === 'agent_message_chunk' ? 'text' : 'reasoning';
      const [file] = promptSchema.safeParse([content]).data ?? [];
      if (kind === 'text' && file?.type === 'resource_link' && isFileUri(file.uri))
        return { kind: 'file', file };
      if (type !== 'text' || typeof text !== 'string') return { kind: 'unsupported' };
      return { kind, text, messageId: textOf(messageId) };
    }
    case 'tool_call':
    case 'tool_call_update':
      return decodeToolCall(update);
    case 'plan': {
      const entries = readEach(update.entries, (entry) => {
        const { content: text, status } = fieldsOf(entry);
        return typeof text === 'string' ? { text, state: planStateOf(status) } : undefined;
      });
      return { kind: 'plan', entries };
    }
    default:
      return quietUpdates.includes(sessionUpdate) ? undefined : { kind: 'unsupported' };
  }
}

function decodeToolCall(update: Record<string, unknown>): Content {
  const toolCallId = toolCallIdOf(update);
  if (toolCallId === undefined) return { kind: 'unsupported' };
  const { title, rawInput, status, content, rawOutput } = update;
  const texts = readEach(content, (item) => textOf(fieldsOf(fieldsOf(item).content).text));
  const output = texts.length > 0 ? texts.join('\n') : toText(rawOutput);
  const toolIdentity = cloudToolIdentity(update);
  const call: ToolCallRecord = { toolCallId };
  if (textOf(title) !== undefined) call.toolName = textOf(title);
  if (toolIdentity !== undefined) call.toolIdentity = toolIdentity;
  const { data: display } = toolDisplaySchema.safeParse(dovriMetadataOf(update).display);
  if (display) call.display = display;
  if (rawInput !== undefined) {
    call.input = rawInput;
    call.inputText = toText(rawInput);
  }
  if (textOf(status) !== undefined) call.status = textOf(status);
  if (output !== undefined) call.output = output;
  return { kind: 'tool', call };
}

function decodeRequest(requestId: string, request: unknown): InteractionRecord {
  const question = decodeCloudQuestion(request);
  if (question) {
    const answerOptionId = readEach(fieldsOf(request).options, (option) =>
      String(fieldsOf(option).kind).startsWith('allow')
        ? textOf(fieldsOf(option).optionId)
        : undefined,
    )[0];
    return { requestId, question, answerOptionId };
  }
  const confirmation = decodeCloudConfirmation(request, requestId);
  if (confirmation) return { requestId, confirmation };
  return { requestId, permission: decodeCloudPermission(request) };
}

function toText(value: unknown): string | undefined {
  return typeof value === 'string' || value === undefined ? value : JSON.stringify(value);
}
