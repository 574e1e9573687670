import type Database from 'better-sqlite3';
import {
  isAgentResponseEvent,
  type ReplayableAgentEvent,
} from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { NUVIKWORK_RUNTIME_VERSION } from '#shared/apps/versions.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { AgentExecutionTarget } from '../owner/agent-run.ts';
import {
  type AgentResponse,
  type AgentResponseScope,
  agentResponseSchema,
  parseAgentResponseScope,
} from '../response-model.ts';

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

/** An event as it is stored. Readers get a copy of their own by parsing it. */
export interface JournalEntry {
  readonly sequenceNumber: number;
  readonly sourceEventId: string | null;
  readonly json: string;
  readonly bytes: number;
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

/**
 * The input of a response is stored once, in place of an event before the first one. It can hold whole files, and the
 * rest of the response is written anew with every event.
 */
const inputSequenceNumber = 0;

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

/** Reads the kept events of a response. Throws `STORAGE_CORRUPTED` if one is missing. */
export function readJournal(
  database: Database.Database,
  { id, latestSequenceNumber }: AgentResponse,
): JournalEntry[] {
  const entries = database
    .prepare<[string], JournalEntry>(
      `SELECT sequence_number AS sequenceNumber, source_event_id AS sourceEventId, event_json AS json, bytes
       FROM agent_response_events WHERE response_id = ? AND sequence_number != ${inputSequenceNumber}
       ORDER BY sequence_number`,
    )
    .all(id);
  verifyResponseJournal(id, latestSequenceNumber, entries);
  return entries;
}

/** Returns a stored event. Throws `STORAGE_CORRUPTED` if it is damaged, which spares those who do not read it. */
export function parseJournalEvent(
  id: string,
  { sequenceNumber, json }: JournalEntry,
): ReplayableAgentEvent {
  const event = parseJson(json);
  const isValid =
    isAgentResponseEvent(event, NUVIKWORK_RUNTIME_VERSION) &&
    event.delivery === 'replayable' &&
    event.responseId === id &&
    event.sequenceNumber === sequenceNumber &&
    !Number.isNaN(Date.parse(event.createdAt));
  if (isValid) return event;
  throw corrupted(`Invalid persisted Agent Response event: ${id}:${sequenceNumber}`);
}

/** Throws unless the events run without a gap up to the latest. Old ones at the beginning may have been deleted. */
export function verifyResponseJournal(
  id: string,
  latestSequenceNumber: number,
  entries: readonly Pick<JournalEntry, 'sequenceNumber'>[],
): void {
  const first = entries[0]?.sequenceNumber;
  const fail = (fault: string): never => {
    throw corrupted(`Agent Response persisted Journal ${fault}: ${id}`);
  };
  if (first === undefined) return fail('is empty');
  if (first < 1) fail('starts before sequence 1');
  if (entries.some(({ sequenceNumber }, index) => sequenceNumber !== first + index)) {
    fail('has a gap');
  }
  if (entries.at(-1)!.sequenceNumber !== latestSequenceNumber) fail('is stale');
}
