import { randomUUID } from 'node:crypto';
import type Database from 'better-sqlite3';
import { AgentCapabilityError, type AgentCapabilityErrorCode } from '#shared/apps/errors.ts';
import { errorMessage } from '#shared/errors.ts';
import type { AppAgentDatabases } from '../database/database-manager.ts';
import {
  type AgentInputItem,
  type AgentResponseScope,
  parseAgentResponseScope,
} from '../response-model.ts';
import { InputHandover } from './input-handover.ts';
import {
  assertCurrentRevision,
  assertPending,
  assertRevision,
  digestOf,
  readStoredInputs,
  type SessionInput,
  type SessionInputRequest,
  sessionInputSchema,
  type StoredInput,
} from './session-input-rows.ts';
import type { AgentSessionKey } from './session-queue.ts';

interface Deps {
  readonly forApp: AppAgentDatabases['forApp'];
  /** Hands an input over to a response. It must not if the signal has fired. */
  readonly dispatch: (
    scope: AgentResponseScope,
    input: SessionInput,
    signal: AbortSignal,
  ) => Promise<void>;
  readonly onChange: (session: AgentSessionKey) => void;
  readonly onError: (error: unknown) => void;
  /** Returns the current time, later with each call, so that inputs keep their order. */
  readonly nextTime: () => string;
}

/** Keeps what is sent to sessions until a response has taken it. */
export class SessionInputService {
  readonly #deps: Deps;
  readonly #handover: InputHandover;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#handover = new InputHandover(deps.onError);
  }

  /** Accepts an input, or returns the one that was accepted under the same client request id. */
  create(scope: AgentResponseScope, request: SessionInputRequest): SessionInput {
    const accepted = this.#transaction(scope.appId, (database) => {
      const known = this.#findRequest(database, scope, request);
      if (known) return { input: known, isNew: false };
      const time = this.#deps.nextTime();
      const input = sessionInputSchema.parse({
        ...request,
        inputId: randomUUID(),
        status: 'pending',
        revision: 1,
        createdAt: time,
        updatedAt: time,
      });
      const record: StoredInput = {
        value: input,
        requestDigest: digestOf(request),
        scopeKey: scope.key,
      };
      database
        .prepare(
          `INSERT INTO agent_session_inputs
             (input_id, scope_key, client_request_id, status, response_id, created_at, record_json)
           VALUES (?, ?, ?, ?, NULL, ?, ?)`,
        )
        .run(
          input.inputId,
          scope.appSessionId,
          input.clientRequestId,
          input.status,
          input.createdAt,
          JSON.stringify(record),
        );
      return { input, isNew: true };
    });
    if (accepted.isNew) {
      this.#deps.onChange(scope);
      this.#start(scope, accepted.input);
    }
    return accepted.input;
  }

  get(session: AgentSessionKey, inputId: string): SessionInput {
    return this.#read(this.#deps.forApp(session.appId), session, inputId).value;
  }

  /** Returns the inputs that wait or have failed, the oldest first. */
  listOpen({ appId, appSessionId }: AgentSessionKey): SessionInput[] {
    return readStoredInputs(
      this.#deps.forApp(appId),
      `scope_key = ? AND status IN ('pending', 'failed') ORDER BY created_at, input_id`,
      appSessionId,
    ).map(({ value }) => value);
  }

  hasPendingInput({ appId, appSessionId }: AgentSessionKey): boolean {
    const query = `SELECT 1 FROM agent_session_inputs WHERE scope_key = ? AND status = 'pending' LIMIT 1`;
    return this.#deps.forApp(appId).prepare(query).get(appSessionId) !== undefined;
  }

  /** Hands a failed input over once more. */
  retry(session: AgentSessionKey, inputId: string, expectedRevision: number): SessionInput {
    assertRevision(expectedRevision);
    const { value, scopeKey } = this.#change(session, inputId, (record) => {
      if (record.value.status !== 'failed') {
        const message = 'Only failed inputs can be retried';
        throw new AgentCapabilityError('INVALID_REQUEST', message);
      }
      assertCurrentRevision(record.value, expectedRevision);
      const { error: _error, responseId: _responseId, ...rest } = record.value;
      const next = { ...rest, status: 'pending', revision: expectedRevision + 1 } as const;
      return { ...record, value: next };
    });
    this.#start(parseAgentResponseScope(scopeKey), value);
    return value;
  }

  /** Marks an input as failed, if it still waits. */
  #fail(session: AgentSessionKey, inputId: string, error: unknown): void {
    this.#change(session, inputId, (record) => {
      if (record.value.status !== 'pending') return record;
      const code: AgentCapabilityErrorCode =
        error instanceof AgentCapabilityError ? error.code : 'INTERNAL_ERROR';
      const failure = { code, message: errorMessage(error) };
      return { ...record, value: { ...record.value, status: 'failed', error: failure } };
    });
  }

  /** Replaces what a waiting input says. */
  update(
    session: AgentSessionKey,
    inputId: string,
    { expectedRevision, input }: { expectedRevision: number; input: AgentInputItem[] },
  ): SessionInput {
    const { value, scopeKey } = this.#change(session, inputId, (record) => {
      assertPending(record.value, expectedRevision);
      return { ...record, value: { ...record.value, input, revision: expectedRevision + 1 } };
    });
    // Without a response, its old version is just being handed over.
    if (value.responseId === undefined) this.#start(parseAgentResponseScope(scopeKey), value);
    return value;
  }

  /** Removes an input. Removing it again does nothing. */
  remove(
    session: AgentSessionKey,
    { inputId, expectedRevision }: { inputId: string; expectedRevision: number },
  ): void {
    assertRevision(expectedRevision);
    this.#change(session, inputId, (record) => {
      if (record.value.status === 'removed' && record.value.revision === expectedRevision) {
        return record;
      }
      if (record.value.status !== 'failed') assertPending(record.value, expectedRevision);
      assertCurrentRevision(record.value, expectedRevision);
      return { ...record, value: { ...record.value, status: 'removed' } };
    });
    this.#handover.cancel(inputId);
  }

  /** Makes a waiting input guidance for the running response, in place of a request of its own. */
  turnIntoSteer(session: AgentSessionKey, inputId: string, expectedRevision: number): void {
    this.#change(session, inputId, (record) => {
      assertPending(record.value, expectedRevision);
      const { responseId: _responseId, ...rest } = record.value;
      return { ...record, value: { ...rest, mode: 'steer' } };
    });
  }

  /** Notes which response will answer a waiting input. Throws if the input has changed in the meantime. */
  assignResponse(session: AgentSessionKey, input: SessionInput, responseId: string): void {
    this.#change(session, input.inputId, (record) => {
      assertPending(record.value, input.revision);
      if (record.value.responseId !== undefined) {
        throw new AgentCapabilityError('INPUT_NOT_PENDING', 'Session input has a response already');
      }
      return { ...record, value: { ...record.value, responseId } };
    });
  }

  /** Notes that a response has taken its input, which can no longer be changed. */
  submitResponse(session: AgentSessionKey, responseId: string): void {
    for (const inputId of this.#listOf(session, responseId)) {
      this.#change(session, inputId, (record) =>
        record.value.status === 'pending'
          ? { ...record, value: { ...record.value, status: 'submitted' } }
          : record,
      );
    }
  }

  /** Notes that a running response gets an input as guidance. */
  submitSteer(session: AgentSessionKey, steer: SessionInput, responseId: string): void {
    this.#change(session, steer.inputId, (record) => {
      assertPending(record.value, steer.revision);
      const value = { ...record.value, status: 'submitted', responseId } as const;
      return { ...record, isUnread: true, value };
    });
  }

  /** Notes that the agent has read its guidance. */
  confirmSteer(session: AgentSessionKey, inputId: string): void {
    this.#change(session, inputId, ({ isUnread: _isUnread, ...record }) => record);
  }

  /** Makes guidance pending again that its response did not take. Returns false if it has changed in the meantime. */
  restoreUndeliveredSteer(
    session: AgentSessionKey,
    steer: Pick<SessionInput, 'inputId' | 'revision'>,
    submittedResponseId: string,
  ): boolean {
    let isRestored = false;
    this.#change(session, steer.inputId, (record) => {
      const { status, responseId, revision, ...rest } = record.value;
      isRestored =
        status === 'submitted' && responseId === submittedResponseId && revision === steer.revision;
      if (!isRestored) return record;
      return { ...record, isUnread: false, value: { ...rest, revision, status: 'pending' } };
    });
    return isRestored;
  }

  /** Marks the inputs as failed that a response did not answer before it ended. */
  failResponse(
    session: AgentSessionKey,
    responseId: string,
    { beforeStart }: { beforeStart: boolean },
  ): void {
    for (const inputId of this.#listOf(session, responseId)) {
      this.#change(session, inputId, (record) => {
        const { status, error } = record.value;
        const isUnanswered = status === 'pending' || (beforeStart && status === 'submitted');
        if (!isUnanswered) return record;
        const event = status === 'submitted' ? 'execution started' : 'input dispatch';
        const message = `Response ended before ${event}`;
        const value = {
          ...record.value,
          status: 'failed',
          error: error ?? { code: 'RESPONSE_TERMINAL', message },
        } as const;
        return { ...record, value };
      });
    }
  }

  /** Hands a waiting input over again. */
  dispatch(session: AgentSessionKey, inputId: string): void {
    const { value, scopeKey } = this.#read(this.#deps.forApp(session.appId), session, inputId);
    this.#start(parseAgentResponseScope(scopeKey), value);
  }

  /** Resolves once an input is handed over or has failed. */
  async settle(inputId: string): Promise<void> {
    await this.#handover.settle(inputId);
  }

  /** Hands over what a kill has left behind, also guidance that the agent may not have read. */
  recover(appId: string): void {
    const condition = `(status = 'pending' AND response_id IS NULL)
      OR (status = 'submitted' AND record_json ->> '$.isUnread') ORDER BY created_at, input_id`;
    for (const { value, scopeKey } of readStoredInputs(this.#deps.forApp(appId), condition)) {
      const scope = parseAgentResponseScope(scopeKey);
      this.#change(scope, value.inputId, (record) => {
        const { responseId: _responseId, ...rest } = record.value;
        return { ...record, isUnread: false, value: { ...rest, status: 'pending' } };
      });
      this.#start(scope, value);
    }
  }

  /** Stops handing inputs over. They keep waiting. */
  interrupt(): void {
    this.#handover.cancelAll();
  }

  async drain(): Promise<void> {
    await this.#handover.settleAll();
  }

  #start(scope: AgentResponseScope, { inputId, revision }: SessionInput): void {
    this.#handover.start(inputId, async (signal) => {
      const input = this.get(scope, inputId);
      if (input.status !== 'pending' || input.revision !== revision) return;
      try {
        await this.#deps.dispatch(scope, input, signal);
      } catch (error) {
        // The caller that aborted the dispatch has already set the input's status.
        if (!signal.aborted) this.#fail(scope, inputId, error);
      }
    });
  }

  #findRequest(
    database: Database.Database,
    { appSessionId }: AgentSessionKey,
    request: SessionInputRequest,
  ): SessionInput | undefined {
    const [known] = readStoredInputs(
      database,
      'scope_key = ? AND client_request_id = ?',
      appSessionId,
      request.clientRequestId,
    );
    if (!known || known.requestDigest === digestOf(request)) return known?.value;
    const message = 'clientRequestId was already used with different input';
    throw new AgentCapabilityError('IDEMPOTENCY_CONFLICT', message);
  }

  #listOf({ appId, appSessionId }: AgentSessionKey, responseId: string): string[] {
    const condition = 'scope_key = ? AND response_id = ?';
    const records = readStoredInputs(this.#deps.forApp(appId), condition, appSessionId, responseId);
    return records.map(({ value }) => value.inputId);
  }

  #read(
    database: Database.Database,
    { appSessionId }: AgentSessionKey,
    inputId: string,
  ): StoredInput {
    const [record] = readStoredInputs(
      database,
      'scope_key = ? AND input_id = ?',
      appSessionId,
      inputId,
    );
    if (record) return record;
    throw new AgentCapabilityError('INPUT_NOT_FOUND', 'Session input was not found', {
      param: 'inputId',
    });
  }

  #change(
    session: AgentSessionKey,
    inputId: string,
    change: (record: StoredInput) => StoredInput,
  ): StoredInput {
    const result = this.#transaction(session.appId, (database) => {
      const record = this.#read(database, session, inputId);
      const changed = change(record);
      if (changed === record) return { record, hasChanged: false };
      const updatedAt = this.#deps.nextTime();
      const next = { ...changed, value: { ...changed.value, updatedAt } };
      const { status, responseId = null } = next.value;
      database
        .prepare(
          'UPDATE agent_session_inputs SET status = ?, response_id = ?, record_json = ? WHERE input_id = ?',
        )
        .run(status, responseId, JSON.stringify(next), inputId);
      return { record: next, hasChanged: true };
    });
    if (result.hasChanged) this.#deps.onChange(session);
    return result.record;
  }

  #transaction<Value>(appId: string, work: (database: Database.Database) => Value): Value {
    const database = this.#deps.forApp(appId);
    return database.transaction(() => work(database)).immediate();
  }
}
