import type Database from 'better-sqlite3';
import { readTurnInput } from '#main/lib/data/turn-inputs/turn-input-rows.ts';
import { EDITABLE_QUEUE_STATES } from '#main/lib/data/turn-inputs/turn-input.ts';
import type {
  ReplayableAgentEvent,
  ReplayableEventType,
} from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { invalidRequest } from '../../capability-requests.ts';
import type { AgentInputItem, AgentResponse, AgentResponseStatus } from '../../response-model.ts';
import { projectTurn, readEventPayload } from './turn-contents.ts';
import {
  type AdmittedInput,
  type Lifecycle,
  type NewTaskTurn,
  type TaskInput,
  type TaskRequest,
  type TaskTurn,
  toTurn,
  type TurnRow,
} from './turn-rows.ts';

const defaultPageSize = 20;
const maxPageSize = 100;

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
        payload: readEventPayload(turn, type, {
          reference: JSON.parse(reference) as Record<string, unknown>,
          project: () => this.project(turn),
        }),
      }));
  }

  project(turn: TaskTurn): AgentResponse {
    return projectTurn(turn, this.latestSequence(turn.id));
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
