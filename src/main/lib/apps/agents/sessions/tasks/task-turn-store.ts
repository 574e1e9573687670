import type Database from 'better-sqlite3';
import { messagePartsToAgentResponseInput } from '#main/lib/chat-sessions/agent-input/response-input.ts';
import type { ExecutionIdentity } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { readTurnInput } from '#main/lib/data/turn-inputs/turn-input-rows.ts';
import {
  EDITABLE_QUEUE_STATES,
  readContent,
  VISIBLE_QUEUE_STATES,
} from '#main/lib/data/turn-inputs/turn-input.ts';
import type {
  ReplayableAgentEvent,
  ReplayableEventType,
} from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { invalidRequest } from '../../capability-requests.ts';
import {
  type AgentContentRef,
  type AgentInputItem,
  type AgentOutputItem,
  type AgentResponse,
  type AgentResponseStatus,
  isTerminalStatus,
} from '../../response-model.ts';

const defaultPageSize = 20;
const maxPageSize = 100;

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

interface Lifecycle extends ResponseDetails {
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

export interface TaskTurnPage {
  readonly limit?: number;
  readonly startingAfter?: string;
  readonly order?: 'asc' | 'desc';
}

interface TurnChange {
  readonly status?: AgentResponseStatus;
  readonly runtimeEpoch?: string;
  readonly lifecycle?: Partial<Lifecycle>;
  readonly assistantMessageIds?: readonly string[];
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

interface TurnRow {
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

interface EventRow {
  readonly sequence: number;
  readonly type: ReplayableEventType;
  readonly reference: string;
  readonly created_at: number;
}

interface AdmissionRow {
  readonly admission_json: string;
  readonly input_json: string;
  readonly submission_status: AdmittedInput['submissionStatus'];
}

/** The turns in one database, with their events and the inputs that applications have sent. */
export class NativeDeskTurnRepository {
  readonly #database: Database.Database;

  constructor(database: Database.Database) {
    this.#database = database;
  }

  createDeskTurn({
    id,
    sessionId,
    inputId,
    runtimeEpoch,
    chatId,
    subChatId,
    asked,
  }: NewTaskTurn): TaskTurn {
    const { input: unsubmittedInput, context, contentRefs } = asked ?? {};
    const details = { context, contentRefs: contentRefs && [...contentRefs] };
    const lifecycle: Lifecycle = { userMessageIds: [], unsubmittedInput, ...details };
    const now = Date.now();
    return this.#write(() => {
      this.#database
        .prepare(
          `INSERT INTO desk_turns VALUES (
             :id, :sessionId, :chatId, :subChatId,
             (SELECT coalesce(max(ordinal), 0) + 1 FROM desk_turns WHERE session_id = :sessionId),
             'queued', :inputId, :runtimeEpoch, :lifecycle, '[]', :now, :now
           )`,
        )
        .run({
          id,
          sessionId,
          chatId,
          subChatId,
          inputId,
          runtimeEpoch,
          lifecycle: JSON.stringify(lifecycle),
          now,
        });
      return this.append(id, 'response.created', {});
    });
  }

  get(id: string): TaskTurn | undefined {
    const row = this.#database
      .prepare<[string], TurnRow>('SELECT * FROM desk_turns WHERE id = ?')
      .get(id);
    return row && toTurn(row);
  }

  /** Returns the turns of a session after the given one, by default the oldest first. */
  list(
    sessionId: string,
    { limit = defaultPageSize, startingAfter, order = 'asc' }: TaskTurnPage = {},
  ): { readonly rows: readonly TaskTurn[]; readonly hasMore: boolean } {
    if (!Number.isSafeInteger(limit) || limit < 1 || limit > maxPageSize) {
      throw invalidRequest(`limit must be between 1 and ${maxPageSize}`, 'limit');
    }
    const cursor = startingAfter === undefined ? undefined : this.get(startingAfter);
    if (startingAfter !== undefined && cursor?.sessionId !== sessionId) {
      throw invalidRequest('Response cursor is outside this Session', 'startingAfter');
    }
    const isAscending = order === 'asc';
    const rows = this.#database
      .prepare<[string, number, number], TurnRow>(
        `SELECT * FROM desk_turns WHERE session_id = ? AND ordinal ${isAscending ? '>' : '<'} ?
         ORDER BY ordinal ${order} LIMIT ?`,
      )
      .all(sessionId, cursor?.ordinal ?? (isAscending ? 0 : Number.MAX_SAFE_INTEGER), limit + 1);
    return { rows: rows.slice(0, limit).map(toTurn), hasMore: rows.length > limit };
  }

  /** Stores an event under the next number, together with what it changes. */
  append(
    turnId: string,
    type: ReplayableEventType,
    reference: Readonly<Record<string, unknown>>,
    change: TurnChange = {},
  ): TaskTurn {
    return this.#write(() => {
      this.#database
        .prepare(
          `INSERT INTO desk_turn_events (turn_id, sequence, type, reference, created_at) VALUES (
             :turnId,
             (SELECT coalesce(max(sequence), 0) + 1 FROM desk_turn_events WHERE turn_id = :turnId),
             :type, :reference, :now
           )`,
        )
        .run({ turnId, type, reference: JSON.stringify(reference), now: Date.now() });
      return this.update(turnId, change);
    });
  }

  update(turnId: string, { status, runtimeEpoch, ...change }: TurnChange): TaskTurn {
    return this.#write(() => {
      const turn = this.get(turnId);
      if (!turn) throw new AgentCapabilityError('RESPONSE_NOT_FOUND', 'Response was not found');
      const lifecycle = { ...turn.lifecycle, ...change.lifecycle };
      const assistantMessageIds = change.assistantMessageIds ?? turn.assistantMessageIds;
      this.#database
        .prepare(
          `UPDATE desk_turns SET status = ?, runtime_epoch = ?, lifecycle = ?,
             assistant_message_ids = ?, updated_at = ? WHERE id = ?`,
        )
        .run(
          status ?? turn.status,
          runtimeEpoch ?? turn.runtimeEpoch,
          JSON.stringify(lifecycle),
          JSON.stringify(assistantMessageIds),
          Date.now(),
          turnId,
        );
      return this.get(turnId)!;
    });
  }

  /** Records that the conversation now holds the message, and which turn answers it. */
  addUserMessage(turnId: string, messageId: string): TaskTurn {
    return this.#write(() => {
      const { lifecycle } = this.update(turnId, {});
      const userMessageIds = [...new Set([...lifecycle.userMessageIds, messageId])];
      const admission = this.readInput(messageId);
      if (admission && admission.turnId !== turnId) {
        this.#database
          .prepare(
            `UPDATE desk_input_admissions
             SET admission_json = json_set(admission_json, '$.acceptedTurnId', ?) WHERE input_id = ?`,
          )
          .run(turnId, messageId);
      }
      const change = { lifecycle: { userMessageIds, unsubmittedInput: undefined } };
      return this.append(turnId, 'response.input_submitted', { messageId }, change);
    });
  }

  /** Records an input before it is sent, so that it is never sent twice. */
  prepareInput(admitted: TaskInput, asked: TaskRequest, runtimeEpoch: string): void {
    const { input, ...admission } = admitted;
    this.#write(() => {
      this.#database
        .prepare(
          `INSERT INTO desk_input_admissions VALUES (?, ?, ?, ?, 'response', ?, ?, 'prepared')`,
        )
        .run(
          admission.inputId,
          admission.sessionId,
          admission.subChatId,
          admission.clientRequestId,
          JSON.stringify(admission),
          JSON.stringify(input),
        );
      // One that wants to join a running turn gets its own only if it comes too late.
      if (admission.mode === 'followup') {
        this.createDeskTurn({ ...admission, id: admission.turnId, asked, runtimeEpoch });
      }
    });
  }

  confirmInput(inputId: string): void {
    this.#database
      .prepare("UPDATE desk_input_admissions SET submission_status = 'accepted' WHERE input_id = ?")
      .run(inputId);
  }

  /** Forgets an input that was refused, so that the application can ask again. */
  forgetInput({ inputId, turnId }: TaskInput): void {
    this.#write(() => {
      this.#database.prepare('DELETE FROM desk_input_admissions WHERE input_id = ?').run(inputId);
      this.#database.prepare('DELETE FROM desk_turns WHERE id = ?').run(turnId);
    });
  }

  changeInput(inputId: string, input: readonly AgentInputItem[]): void {
    this.#write(() => {
      this.#database
        .prepare('UPDATE desk_input_admissions SET input_json = ? WHERE input_id = ?')
        .run(JSON.stringify(input), inputId);
      const { turnId } = this.readInput(inputId) ?? {};
      const turn = turnId !== undefined && this.get(turnId);
      if (turn && turn.lifecycle.unsubmittedInput) {
        this.update(turn.id, { lifecycle: { unsubmittedInput: input } });
      }
    });
  }

  readInput(inputId: string): AdmittedInput | undefined {
    return this.#readAdmission('input_id = ?', inputId);
  }

  /** Returns the inputs that still wait in their conversations. */
  revocableAdmissions(): readonly AdmittedInput[] {
    return this.#database
      .prepare<[], string>('SELECT input_id FROM desk_input_admissions')
      .pluck()
      .all()
      .filter((inputId) =>
        EDITABLE_QUEUE_STATES.includes(readTurnInput(inputId)?.state ?? 'removed'),
      )
      .map((inputId) => this.readInput(inputId)!);
  }

  /** Finds what the application has sent under a request id. */
  admission(subChatId: string, clientRequestId: string): AdmittedInput | undefined {
    return this.#readAdmission(
      'sub_chat_id = ? AND client_request_id = ?',
      subChatId,
      clientRequestId,
    );
  }

  /** Returns the events of a turn after the given one. Long contents are read from the conversation. */
  replay(turn: TaskTurn, after: number): readonly ReplayableAgentEvent[] {
    return this.#database
      .prepare<[string, number], EventRow>(
        `SELECT sequence, type, reference, created_at FROM desk_turn_events
         WHERE turn_id = ? AND sequence > ? ORDER BY sequence`,
      )
      .all(turn.id, after)
      .map(({ sequence, type, reference, created_at: createdAt }) => ({
        delivery: 'replayable',
        responseId: turn.id,
        sequenceNumber: sequence,
        createdAt: new Date(createdAt).toISOString(),
        type,
        payload: this.#readPayload(turn, type, JSON.parse(reference) as Record<string, unknown>),
      }));
  }

  project(turn: TaskTurn): AgentResponse {
    const { id, sessionId, status, createdAt, lifecycle } = turn;
    const { userMessageIds, unsubmittedInput, forkCheckpoint: _, ...details } = lifecycle;
    return {
      id,
      sessionId,
      agent: { source: 'host' },
      status,
      createdAt: new Date(createdAt).toISOString(),
      ...details,
      input: unsubmittedInput
        ? [...(readSentInput(turn) ?? unsubmittedInput)]
        : readInputs(turn, userMessageIds),
      output: readOutputs(turn),
      latestSequenceNumber: this.latestSequence(id),
    };
  }

  latestSequence(turnId: string): number {
    const latest = this.#database
      .prepare<[string], number | null>(
        'SELECT max(sequence) FROM desk_turn_events WHERE turn_id = ?',
      )
      .pluck()
      .get(turnId);
    return latest ?? 0;
  }

  #readPayload(
    turn: TaskTurn,
    type: ReplayableEventType,
    reference: Record<string, unknown>,
  ): Readonly<Record<string, unknown>> {
    const readers: Partial<Record<ReplayableEventType, () => Record<string, unknown>>> = {
      'response.created': () => ({ response: this.project(turn) }),
      'response.input_submitted': () => ({
        ...reference,
        input: readInputs(turn, [String(reference.messageId)]),
      }),
      'response.output_text.done': () => ({ text: readText(readOutputs(turn)) }),
      'response.output_item.done': () => ({ output: readOutputs(turn) }),
    };
    return readers[type]?.() ?? reference;
  }

  #readAdmission(condition: string, ...values: string[]): AdmittedInput | undefined {
    const row = this.#database
      .prepare<string[], AdmissionRow>(
        `SELECT admission_json, input_json, submission_status FROM desk_input_admissions
         WHERE ${condition}`,
      )
      .get(...values);
    return (
      row && {
        ...(JSON.parse(row.admission_json) as Omit<TaskInput, 'input'>),
        input: JSON.parse(row.input_json) as AgentInputItem[],
        submissionStatus: row.submission_status,
      }
    );
  }

  #write<Result>(work: () => Result): Result {
    return this.#database.transaction(work).immediate();
  }
}

function toTurn(row: TurnRow): TaskTurn {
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

/**
 * Returns what a message says now, because the user can edit it while it waits. Returns undefined if the conversation does
 * not hold it.
 */
export function readSentInput({
  subChatId,
  inputId,
}: Pick<TaskTurn, 'subChatId' | 'inputId'>): readonly AgentInputItem[] | undefined {
  const row = inputId === null ? undefined : readTurnInput(inputId);
  if (!row) return undefined;
  const isWaiting = VISIBLE_QUEUE_STATES.includes(row.state);
  const parts = isWaiting
    ? readContent(row).params.userMessageParts
    : getMessageById(subChatId, row.id)?.parts;
  return parts && toInputs(parts);
}

function toInputs(parts: readonly MessagePart[]): AgentInputItem[] {
  return messagePartsToAgentResponseInput(
    parts as Parameters<typeof messagePartsToAgentResponseInput>[0],
  );
}

function readInputs({ subChatId }: TaskTurn, messageIds: readonly string[]): AgentInputItem[] {
  return messageIds.flatMap((id) => toInputs(getMessageById(subChatId, id)?.parts ?? []));
}

/** Returns what the agent has written and done so far, as the conversation holds it. */
function readOutputs({ subChatId, assistantMessageIds, status }: TaskTurn): AgentOutputItem[] {
  const state = !isTerminalStatus(status)
    ? 'in_progress'
    : status === 'completed'
      ? status
      : 'incomplete';
  return assistantMessageIds.flatMap((id): AgentOutputItem[] => {
    const parts = getMessageById(subChatId, id)?.parts ?? [];
    const content = parts.flatMap((part) =>
      part.type === 'text' && part.text !== ''
        ? [{ type: 'output_text' as const, text: part.text, annotations: [] }]
        : [],
    );
    const message: AgentOutputItem[] =
      content.length > 0
        ? [{ id, type: 'message', role: 'assistant', status: state, content }]
        : [];
    return [...message, ...parts.flatMap(toToolCall)];
  });
}

type ToolPart = Extract<MessagePart, { toolName: string; toolCallId: string }>;

/** The calls of sub-agents are left out. */
function toToolCall(part: MessagePart): AgentOutputItem[] {
  if (!part.type.startsWith('tool-')) return [];
  const { toolCallId, toolName, state, parentToolUseId } = part as ToolPart;
  if (parentToolUseId !== undefined) return [];
  const statuses: Record<string, 'completed' | 'failed'> = {
    'output-available': 'completed',
    'output-error': 'failed',
  };
  const status = statuses[state] ?? 'in_progress';
  return [{ id: toolCallId, type: 'tool_call', name: toolName, status }];
}

function readText(output: readonly AgentOutputItem[]): string {
  return output
    .flatMap((item) => (item.type === 'message' ? item.content : []))
    .flatMap((part) => (part.type === 'output_text' ? [part.text] : []))
    .join('\n');
}
