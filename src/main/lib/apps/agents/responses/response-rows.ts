import type Database from 'better-sqlite3';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { AgentExecutionTarget } from '../owner/agent-run.ts';
import {
  type AgentResponse,
  type AgentResponseScope,
  agentResponseSchema,
  parseAgentResponseScope,
} from '../response-model.ts';
import { inputSequenceNumber } from './response-journal.ts';

export interface ResponseRow {
  readonly id: string;
  readonly app_id: string;
  readonly scope_kind: string;
  readonly resource_scope_key: string;
  readonly runtime_instance_id: string;
  readonly principal_type: string;
  readonly principal_id: string;
  readonly agent_id: string | null;
  readonly app_session_id: string;
  readonly owner_cwd: string;
  readonly status: string;
  readonly latest_sequence_number: number;
  /** The response without its input. */
  readonly response_json: string;
  readonly created_at: number;
  readonly completed_at: number | null;
  readonly updated_at: number;
  readonly chat_id: string | null;
  readonly sub_chat_id: string | null;
}

export interface StoredResponse {
  readonly scope: AgentResponseScope;
  readonly target: AgentExecutionTarget;
  readonly response: AgentResponse;
}

function corrupted(message: string): AgentCapabilityError {
  return new AgentCapabilityError('STORAGE_CORRUPTED', message);
}

/** What a response keeps beside the record that applications read. */
interface HostPart {
  readonly forkCheckpoint?: unknown;
}

/** The columns of `StoredResponseRow`, for a query. */
export const responseColumns = `agent_responses.*, (
  SELECT event_json FROM agent_response_events
  WHERE response_id = agent_responses.id AND sequence_number = ${inputSequenceNumber}
) AS input_json`;

export interface StoredResponseRow extends ResponseRow {
  readonly input_json: string | null;
}

/** Returns a stored response, and the point from which its conversation can be forked. */
export function parseResponseJson({
  response_json: json,
  input_json: inputJson,
}: Pick<StoredResponseRow, 'response_json' | 'input_json'>): {
  response: AgentResponse;
} & HostPart {
  const value = parseJson(json);
  if (!isRecord(value)) throw corrupted('Stored Agent Response is not a record');
  const { forkCheckpoint, queuePosition: _queuePosition, ...rest } = value;
  const response = { ...rest, input: parseJson(inputJson ?? '') };
  const { data } = agentResponseSchema.safeParse(response);
  if (!data) throw corrupted('Stored Agent Response is invalid');
  return { response: data, ...(forkCheckpoint !== undefined && { forkCheckpoint }) };
}

export function writeResponseJson(response: AgentResponse, hostPart: HostPart = {}): string {
  const { input: _input, ...rest } = response;
  return JSON.stringify({ ...rest, ...hostPart });
}

/** The input is stored apart. It can hold whole files, and the rest of the response is written anew with every event. */
export function saveResponseInput(
  database: Database.Database,
  { id, input }: Pick<AgentResponse, 'id' | 'input'>,
): void {
  const json = JSON.stringify(input);
  database
    .prepare(
      `INSERT OR REPLACE INTO agent_response_events (response_id, sequence_number, event_json, bytes)
       VALUES (?, ?, ?, ?)`,
    )
    .run(id, inputSequenceNumber, json, Buffer.byteLength(json));
}

/** Returns the row of a new response. */
export function toResponseRow({ scope, target, response }: StoredResponse): ResponseRow {
  const createdAt = Date.parse(response.createdAt);
  return {
    id: response.id,
    app_id: scope.appId,
    scope_kind: scope.kind,
    resource_scope_key: scope.key,
    runtime_instance_id: scope.runtimeInstanceId,
    principal_type: scope.principalType,
    principal_id: scope.principalId,
    agent_id: agentIdOf(scope),
    app_session_id: scope.appSessionId,
    owner_cwd: target.cwd,
    status: response.status,
    latest_sequence_number: response.latestSequenceNumber,
    response_json: writeResponseJson(response),
    created_at: createdAt,
    completed_at: null,
    updated_at: createdAt,
    chat_id: target.chatId,
    sub_chat_id: target.subChatId,
  };
}

/** Reads a row strictly. Throws `STORAGE_CORRUPTED` if its columns contradict each other. */
export function readResponseRow(row: StoredResponseRow): StoredResponse {
  const scope = readScope(row);
  const { response } = parseResponseJson(row);
  const isConsistent =
    response.id === row.id &&
    response.sessionId === row.app_session_id &&
    response.status === row.status &&
    response.latestSequenceNumber === row.latest_sequence_number &&
    Date.parse(response.createdAt) === row.created_at &&
    (response.completedAt ? Date.parse(response.completedAt) : null) === row.completed_at &&
    Number.isSafeInteger(row.updated_at);
  if (!isConsistent) throw corrupted(`Agent Response persisted snapshot mismatch: ${row.id}`);
  const { chat_id: chatId, sub_chat_id: subChatId, owner_cwd: cwd } = row;
  if (!chatId || !subChatId || !cwd) {
    throw corrupted(`Agent Response has no conversation: ${row.id}`);
  }
  return { scope, response, target: { chatId, subChatId, cwd } };
}

function readScope(row: ResponseRow): AgentResponseScope {
  let scope: AgentResponseScope;
  try {
    scope = parseAgentResponseScope(row.resource_scope_key);
  } catch {
    throw corrupted('Invalid Agent Response resource scope key');
  }
  const isSame =
    row.scope_kind === 'app_session' &&
    row.app_id === scope.appId &&
    row.runtime_instance_id === scope.runtimeInstanceId &&
    row.principal_type === scope.principalType &&
    row.principal_id === scope.principalId &&
    row.agent_id === agentIdOf(scope) &&
    row.app_session_id === scope.appSessionId;
  if (isSame) return scope;
  throw corrupted(`Agent Response persisted scope mismatch: ${row.id}`);
}

export function agentIdOf({ agent }: AgentResponseScope): string | null {
  return agent.source === 'app' ? agent.id : null;
}
