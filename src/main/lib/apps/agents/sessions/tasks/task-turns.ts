import { randomUUID } from 'node:crypto';
import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import type { TurnOutcome } from '#main/lib/chat-sessions/turns/turn-outcomes.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { readTurnInput } from '#main/lib/data/turn-inputs/turn-input-rows.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { PendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import { submitWithSensitiveCheck } from '#main/lib/security/sensitive-data.ts';
import type {
  AgentResponseEvent,
  PreviewAgentEvent,
  ReplayableEventType,
} from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError, type AgentCapabilityErrorCode } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { TurnInputState } from '#shared/turn-inputs.ts';
import type { AppAgentDatabaseManager } from '../../database/database-manager.ts';
import type {
  AnswerDisposition,
  PreviewRunEvent,
  ReliableRunEvent,
  RunEventType,
} from '../../owner/agent-run.ts';
import { toTurnMessage } from '../../owner/run-input.ts';
import { type InteractionAnswer, RunInteractions } from '../../owner/run-interactions.ts';
import { readStoredAnswer, RunOutput } from '../../owner/run-output.ts';
import type { SessionInput } from '../../responses/session-input-rows.ts';
import {
  type AgentInputItem,
  type AgentResponse,
  type AgentResponseStatus,
  createAgentResponseRequestDigest,
  isTerminalStatus,
} from '../../response-model.ts';
import type { TaskSessionRecord, NativeDeskSessionRepository } from './task-sessions.ts';
import {
  type AdmittedInput,
  type TaskRequest,
  type TaskTurn,
  type TaskTurnPage,
  NativeDeskTurnRepository,
  readSentInput,
} from './task-turn-store.ts';

const maxUnreadPreviews = 1000;

/** The application that asks. */
export interface AppCaller extends AppScope {
  /** Throws once the application may no longer ask for anything. */
  readonly assertCurrent: () => void;
}

interface TaskInputRequest extends TaskRequest {
  readonly sessionId: string;
  readonly clientRequestId: string;
  /** "steer" joins the running turn if that is the application's own. */
  readonly mode: 'followup' | 'steer';
}

interface InputRevision {
  readonly sessionId: string;
  readonly inputId: string;
  readonly expectedRevision: number;
}

type Submission =
  | { readonly state: 'not_started' }
  /** A crash has cut the request off. It must not be sent again. */
  | { readonly state: 'outcome_unknown'; readonly inputId: string }
  | { readonly state: 'input'; readonly input: SessionInput };

interface Deps {
  readonly databases: Pick<AppAgentDatabaseManager, 'forApp'>;
  readonly sessions: Pick<NativeDeskSessionRepository, 'retrieve' | 'findBySubChat'>;
  readonly chats: Pick<ChatSessions, 'submitter' | 'sessions' | 'queue'>;
  readonly turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
  readonly interactions: Pick<DefaultRuntimeInteractionCoordinator, 'onChanged'>;
  readonly approvals: Pick<PendingApprovals, 'respond'>;
  /** Returns the directory of the chat's attachments, which it creates. */
  readonly getUploadsDirectory: (chatId: string) => Promise<string>;
  /** Protects the secrets in a message that an application has changed. */
  readonly checkMessage?: typeof submitWithSensitiveCheck;
  /** Called when the agent begins or ends an answer in a session. */
  readonly onAnswerChanged?: (sessionId: string) => void;
}

interface Run {
  readonly appId: string;
  readonly turnId: string;
  readonly store: NativeDeskTurnRepository;
  readonly turn: RunningTurn;
  readonly output: RunOutput;
  readonly interactions: RunInteractions;
}

type Ending =
  | { readonly status: 'completed'; readonly forkCheckpoint?: unknown }
  | { readonly status: 'cancelled' }
  | { readonly status: 'failed'; readonly message: string }
  | { readonly status: 'incomplete' };

const inputStatuses: Readonly<Record<TurnInputState, SessionInput['status']>> = {
  queued: 'pending',
  starting: 'pending',
  steering: 'pending',
  start_failed: 'failed',
  steer_failed: 'failed',
  steer_accepted: 'submitted',
  consumed: 'submitted',
  steer_unhandled: 'submitted',
  removed: 'removed',
  cancelled: 'removed',
};

/** The texts are read from the conversation once the turn has ended. */
const recordedEvents: Partial<Record<RunEventType, ReplayableEventType>> = {
  'run.tool_call.started': 'response.tool_call.started',
  'run.tool_call.completed': 'response.tool_call.completed',
  'run.tool_call.failed': 'response.tool_call.failed',
  'run.interaction.required': 'response.interaction.required',
  'run.interaction.resolved': 'response.interaction.resolved',
};

const refusedAnswers: Partial<Record<AnswerDisposition, AgentCapabilityErrorCode>> = {
  not_respondable: 'INTERACTION_NOT_RESPONDABLE',
  type_mismatch: 'INTERACTION_TYPE_MISMATCH',
  expired: 'INTERACTION_EXPIRED',
  conflict: 'INTERACTION_CONFLICT',
};

/**
 * Shows applications the turns of the conversations that they have opened, and lets them send messages there. The turns
 * are ordinary ones, whether the application or the user has asked for them. Call all operations as the identity that owns
 * the conversations.
 */
export class NativeDeskTurnService {
  readonly #deps: Deps;
  /** Tells the turns of this service from those that a crash has cut off. */
  readonly #epoch = randomUUID();
  /** By the ids of their host turns. */
  readonly #runs = new Map<string, Run>();
  /** The applications whose messages wait, by the responses to them. */
  readonly #waiting = new Map<string, string>();
  readonly #submissions = new KeyedMutex();
  readonly #changes = new Emitter<{ turnId: string; preview?: PreviewRunEvent }>();
  readonly #subscriptions: readonly Dispose[];

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#subscriptions = [
      deps.turnEvents.subscribe((subChatId, event) => {
        const turn = event.type === 'turn.started' && deps.chats.sessions.getRunningTurn(subChatId);
        if (turn) this.follow(turn);
        const run = this.#runs.get(event.turnId);
        if (run)
          runWithChatIdentityScope(run.turn.identityScope, () => this.#followEvent(run, event));
      }),
      deps.interactions.onChanged(({ subChatId, pendingInteractions }) => {
        const turnId = deps.chats.sessions.getRunningTurn(subChatId)?.hostTurnId ?? '';
        this.#runs.get(turnId)?.interactions.update(pendingInteractions);
      }),
      deps.chats.queue.onInputsDiscarded(({ subChatId, items }) => {
        const record = deps.sessions.findBySubChat(subChatId);
        const store = record && this.#storeOf(record.creator);
        for (const { id } of items) {
          const turn = store?.get(store.readInput(id)?.turnId ?? '');
          if (turn) this.#refresh(store!, turn);
        }
      }),
    ];
  }

  /** Sends a message. A repeated request sends nothing again. The response is absent if the message joins a turn. */
  submit(
    caller: AppCaller,
    request: TaskInputRequest,
  ): Promise<{ readonly input: SessionInput; readonly response?: AgentResponse }> {
    const { sessionId, clientRequestId, mode, ...asked } = request;
    const { input, context, contentRefs } = asked;
    return this.#submissions.run(JSON.stringify([sessionId, clientRequestId]), async () => {
      const { session, target } = this.#requireSession(caller, sessionId);
      const store = this.#storeOf(caller);
      const agent = { source: 'host' } as const;
      const digest = createAgentResponseRequestDigest(agent, input, context, contentRefs);
      const requestDigest = `${mode} ${digest}`;
      const submission = this.getSubmission(caller, { sessionId, clientRequestId, requestDigest });
      if (submission.state === 'outcome_unknown') {
        const message =
          'Native input outcome is not confirmed; the request must not be submitted again';
        throw new AgentCapabilityError('INTERNAL_ERROR', message);
      }
      if (submission.state === 'input') return this.#describe(store, submission.input);
      if (session.status === 'archived') {
        throw new AgentCapabilityError('SESSION_ARCHIVED', 'Native Session is archived');
      }
      const { chatId, subChatId } = target;
      const message = await this.#toMessage(caller, { session, target }, input);
      this.#requireSession(caller, sessionId);
      const ids = { inputId: randomUUID(), turnId: randomUUID() };
      const identity = { ...ids, sessionId, chatId, subChatId, clientRequestId, mode };
      const admitted = { ...identity, requestDigest, input };
      store.prepareInput(admitted, asked, this.#epoch);
      try {
        const { outcome } = await this.#deps.chats.submitter.submit({
          chatId,
          subChatId,
          source: 'nkapp',
          userMessageId: ids.inputId,
          ownerRunId: ids.turnId,
          callerContext: { appId: caller.appId, appSessionId: sessionId },
          whenBusy: mode === 'steer' ? 'steer' : 'queue',
          ...message,
        });
        this.#waiting.set(ids.turnId, caller.appId);
        void outcome.then((end) => {
          if (this.#waiting.delete(ids.turnId)) this.#settleQueued(store, ids.turnId, end);
        });
      } catch (error) {
        if (!readTurnInput(ids.inputId)) store.forgetInput(admitted);
        throw error;
      }
      store.confirmInput(ids.inputId);
      return this.#describe(store, this.#toInput(store, store.readInput(ids.inputId)!));
    });
  }

  /** Returns what became of a request. */
  getSubmission(
    caller: AppCaller,
    {
      sessionId,
      clientRequestId,
      requestDigest,
    }: { sessionId: string; clientRequestId: string; requestDigest?: string },
  ): Submission {
    const { target } = this.#requireSession(caller, sessionId);
    const store = this.#storeOf(caller);
    const admitted = store.admission(target.subChatId, clientRequestId);
    if (!admitted) return { state: 'not_started' };
    if ((requestDigest ?? admitted.requestDigest) !== admitted.requestDigest) {
      const message = 'Native input key has different parameters';
      throw new AgentCapabilityError('IDEMPOTENCY_CONFLICT', message);
    }
    const { inputId, submissionStatus } = admitted;
    if (!readTurnInput(inputId)) return { state: 'outcome_unknown', inputId };
    if (submissionStatus === 'prepared') store.confirmInput(inputId);
    return { state: 'input', input: this.#toInput(store, admitted) };
  }

  /** Changes a message that still waits. */
  async updateInput(
    caller: AppCaller,
    { input, ...revision }: InputRevision & { readonly input: readonly AgentInputItem[] },
  ): Promise<SessionInput> {
    const { store, record, subChatId } = this.#requireInput(caller, revision);
    const { inputId: id } = revision;
    const message = await this.#toMessage(caller, record, input);
    const { checkMessage = submitWithSensitiveCheck, chats } = this.#deps;
    const isChanged = await checkMessage(
      { subChatId, userMessageId: id, ...message },
      { origin: 'nkapp' },
      ({ prompt, userMessageParts }) =>
        chats.queue.updatePersistentInput(
          { subChatId, id, prompt, userMessageParts },
          () => void this.#requireInput(caller, revision),
        ),
    );
    if (!isChanged) throw inputChanged();
    store.changeInput(id, input);
    return this.#toInput(store, store.readInput(id)!);
  }

  async removeInput(caller: AppCaller, revision: InputRevision): Promise<void> {
    const { subChatId, state } = this.#requireInput(caller, revision);
    if (state === 'removed') return;
    const isRemoved = await this.#deps.chats.queue.removeQueuedMessage(
      subChatId,
      revision.inputId,
      () => void this.#requireInput(caller, revision),
    );
    if (!isRemoved) throw inputChanged();
  }

  /** Removes the messages of an application that still wait, and stops the turns that it has asked for. */
  async revokeQueuedInputs(appId: string): Promise<void> {
    const { queue, sessions } = this.#deps.chats;
    for (const { subChatId, inputId } of this.#storeOf({ appId }).revocableAdmissions()) {
      await queue.removeQueuedMessage(subChatId, inputId);
    }
    for (const run of this.#runs.values()) {
      const { subChatId, ownerRunId } = run.turn;
      if (run.appId === appId && ownerRunId !== undefined) sessions.cancel(subChatId, 'system');
    }
  }

  retrieve(caller: AppCaller, responseId: string): AgentResponse {
    const { store, turn } = this.#requireTurn(caller, responseId);
    return store.project(turn);
  }

  /** Returns where a response stands, with the checkpoint from which its conversation can be copied. */
  readForkSource(caller: AppCaller, responseId: string) {
    const { turn } = this.#requireTurn(caller, responseId);
    const { chatId, subChatId, sessionId, status, lifecycle } = turn;
    return { chatId, subChatId, sessionId, status, forkCheckpoint: lifecycle.forkCheckpoint };
  }

  /** Returns the session that holds a response of the application. */
  findSessionId(appId: string, responseId: string): string | undefined {
    return this.#storeOf({ appId }).get(responseId)?.sessionId;
  }

  list(
    caller: AppCaller,
    sessionId: string,
    page?: TaskTurnPage,
  ): { readonly data: readonly AgentResponse[]; readonly hasMore: boolean } {
    this.#requireSession(caller, sessionId);
    const store = this.#storeOf(caller);
    const { rows, hasMore } = store.list(sessionId, page);
    return { data: rows.map((turn) => store.project(this.#refresh(store, turn))), hasMore };
  }

  /** Returns the latest responses in a conversation of an application, the oldest of them first. */
  readLatest(subChatId: string, count: number): readonly AgentResponse[] {
    const record = this.#deps.sessions.findBySubChat(subChatId);
    if (!record) return [];
    const store = this.#storeOf(record.creator);
    const { rows } = store.list(record.session.id, { limit: count, order: 'desc' });
    return rows.map((turn) => store.project(this.#refresh(store, turn))).toReversed();
  }

  /** Stops a turn that the application has asked for, or removes the message that waits for it. */
  async cancel(caller: AppCaller, responseId: string): Promise<AgentResponse> {
    const { store, turn } = this.#requireTurn(caller, responseId);
    const { queue, sessions } = this.#deps.chats;
    const { subChatId, inputId, status } = turn;
    if (isTerminalStatus(status)) return store.project(turn);
    const isQueued = status === 'queued' && inputId !== null;
    if (isQueued && (await queue.removeQueuedMessage(subChatId, inputId, caller.assertCurrent))) {
      this.#finish(store, responseId, { status: 'cancelled' });
    }
    // The message may have started its turn meanwhile.
    const run = this.#findRun(responseId);
    if (run && run.turn.ownerRunId === undefined) {
      const message = 'The user has asked for this response, and only the user can stop it';
      throw new AgentCapabilityError('PERMISSION_DENIED', message, { param: 'responseId' });
    }
    if (run && sessions.getRunningTurn(subChatId) === run.turn && !run.turn.stopped) {
      store.append(responseId, 'response.cancel_requested', {}, { status: 'cancelling' });
      this.#changes.emit({ turnId: responseId });
      sessions.cancel(subChatId, 'system');
    }
    return store.project(store.get(responseId)!);
  }

  /** Answers a question in a turn that the application has asked for. Permissions are left to the user. */
  respond(caller: AppCaller, responseId: string, answer: InteractionAnswer): AgentResponse {
    const { store, turn } = this.#requireTurn(caller, responseId);
    if (isTerminalStatus(turn.status)) {
      throw new AgentCapabilityError('RESPONSE_TERMINAL', 'The response has ended');
    }
    const run = this.#findRun(responseId);
    const disposition =
      run?.turn.ownerRunId === undefined
        ? 'not_respondable'
        : run.interactions.answer(answer).disposition;
    const code = refusedAnswers[disposition];
    if (code) {
      const message = `The answer does not fit the pending interaction "${answer.interactionId}"`;
      throw new AgentCapabilityError(code, message);
    }
    return store.project(store.get(responseId)!);
  }

  /** Returns the events of a turn after the given one, and then each new one as it happens. */
  stream(
    caller: AppCaller,
    responseId: string,
    options: { startingAfter?: number; includePreview?: boolean; signal?: AbortSignal } = {},
  ): AsyncGenerator<AgentResponseEvent, void> {
    const { store } = this.#requireTurn(caller, responseId);
    const { startingAfter = 0 } = options;
    const isKnown =
      Number.isSafeInteger(startingAfter) &&
      startingAfter >= 0 &&
      startingAfter <= store.latestSequence(responseId);
    if (isKnown) {
      // The reader may ask for the next event from anywhere.
      const scope = requireChatIdentityScope();
      return this.#readEvents(caller, responseId, { ...options, startingAfter, scope });
    }
    const message = 'Response stream cursor is outside this Response';
    throw new AgentCapabilityError('INVALID_REQUEST', message, { param: 'startingAfter' });
  }

  /** Records a turn from now on, if its conversation belongs to an application. Calling it again does nothing. */
  follow(turn: RunningTurn): void {
    if (this.#runs.has(turn.hostTurnId)) return;
    runWithChatIdentityScope(turn.identityScope, () => {
      const record = this.#deps.sessions.findBySubChat(turn.subChatId);
      if (!record) return;
      const store = this.#storeOf(record.creator);
      const turnId = this.#prepareExecution(store, record, turn);
      const append: ReportRunEvent = (type, payload) =>
        this.#report(store, turnId, { type, payload } as ReliableRunEvent);
      const preview = (type: PreviewRunEvent['type'], payload: PreviewRunEvent['payload']): void =>
        this.#changes.emit({
          turnId,
          preview: { delivery: 'preview', ownerRunId: turnId, type, payload },
        });
      const { approvals } = this.#deps;
      const run: Run = {
        appId: record.creator.appId,
        turnId,
        store,
        turn,
        output: new RunOutput({ append, preview }),
        interactions: new RunInteractions({
          append,
          respond: (response, surface) => approvals.respond(response, surface),
        }),
      };
      this.#runs.set(turn.hostTurnId, run);
      // A turn that has already begun has announced its message before.
      for (const messageId of turn.inputIds) this.#noteMessage(run, messageId);
      this.#deps.onAnswerChanged?.(record.session.id);
    });
  }

  /** Stops recording an application's turns, so that its database can be closed. The turns go on. */
  releaseApplication(appId: string): void {
    for (const [hostTurnId, run] of this.#runs) {
      if (run.appId === appId) this.#runs.delete(hostTurnId);
    }
    for (const [turnId, owner] of this.#waiting) {
      if (owner === appId) this.#waiting.delete(turnId);
    }
  }

  dispose(): void {
    disposeAll(this.#subscriptions);
    this.#waiting.clear();
  }

  /** Ends a turn that a crash has cut off, or whose message is gone. Returns any other turn as it is. */
  #refresh(store: NativeDeskTurnRepository, turn: TaskTurn): TaskTurn {
    const { id, status, inputId, runtimeEpoch } = turn;
    if (isTerminalStatus(status)) return turn;
    const isOld = runtimeEpoch !== this.#epoch;
    if (status !== 'queued') {
      if (isOld) return this.#finish(store, id, { status: 'incomplete' });
      return this.#findRun(id) ? turn : this.#resume(store, turn);
    }
    const row = inputId === null ? undefined : readTurnInput(inputId);
    if (row?.state === 'removed' || row?.state === 'cancelled') {
      return this.#finish(store, id, { status: 'cancelled' });
    }
    const hasFailed = row ? row.state === 'start_failed' : isOld;
    if (!hasFailed) return turn;
    const message = row?.errorMessage ?? 'Native input could not start';
    return this.#finish(store, id, { status: 'failed', message });
  }

  /** Goes on recording a turn during which the application was updated, or reads how it has ended meanwhile. */
  #resume(store: NativeDeskTurnRepository, { id, subChatId, lifecycle }: TaskTurn): TaskTurn {
    const running = this.#deps.chats.sessions.getRunningTurn(subChatId);
    if (running && [running.ownerRunId, running.hostTurnId].includes(id)) {
      this.follow(running);
      return store.get(id)!;
    }
    const { status, error } = readStoredAnswer(subChatId, lifecycle.userMessageIds[0] ?? '');
    if (status === 'failed') {
      return this.#finish(store, id, { status, message: error ?? 'The turn has failed' });
    }
    const hasEnded = status === 'completed' || status === 'cancelled';
    return this.#finish(store, id, { status: hasEnded ? status : 'incomplete' });
  }

  #storeOf({ appId }: Pick<AppScope, 'appId'>): NativeDeskTurnRepository {
    return new NativeDeskTurnRepository(this.#deps.databases.forApp(appId));
  }

  #findRun(responseId: string): Run | undefined {
    return [...this.#runs.values()].find(({ turnId }) => turnId === responseId);
  }

  /** An application finds only the sessions in its own database. */
  #requireSession(caller: AppCaller, sessionId: string): TaskSessionRecord {
    caller.assertCurrent();
    const record = this.#deps.sessions.retrieve(caller, sessionId);
    if (record) return record;
    throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Desk Session not found');
  }

  #requireTurn(
    caller: AppCaller,
    responseId: string,
  ): { readonly store: NativeDeskTurnRepository; readonly turn: TaskTurn } {
    caller.assertCurrent();
    const store = this.#storeOf(caller);
    const turn = store.get(responseId);
    if (!turn) {
      throw new AgentCapabilityError('RESPONSE_NOT_FOUND', 'Native Desk Response was not found');
    }
    this.#requireSession(caller, turn.sessionId);
    return { store, turn: this.#refresh(store, turn) };
  }

  #requireInput(caller: AppCaller, { sessionId, inputId, expectedRevision }: InputRevision) {
    const record = this.#requireSession(caller, sessionId);
    const store = this.#storeOf(caller);
    const { subChatId } = record.target;
    const row = store.readInput(inputId) && readTurnInput(inputId);
    if (row?.subChatId !== subChatId) {
      const message = 'Input does not belong to this Desk Session';
      throw new AgentCapabilityError('INVALID_REQUEST', message, { param: 'inputId' });
    }
    if (row.version !== expectedRevision) {
      throw new AgentCapabilityError('REVISION_CONFLICT', 'Native input revision changed');
    }
    return { store, record, subChatId, state: row.state };
  }

  /** The text is literal, so that an application can neither select skills with it nor pose as the host. */
  #toMessage(
    { appId }: AppCaller,
    { session, target }: TaskSessionRecord,
    input: readonly AgentInputItem[],
  ) {
    const { id: sessionId, kind, agent } = session;
    const command = {
      ownerRunId: '',
      session: { kind, sessionId, agent },
      target,
      input,
      resourceHandles: [],
      executionScope: { appId },
    };
    return toTurnMessage(command, () => this.#deps.getUploadsDirectory(target.chatId));
  }

  #toInput(store: NativeDeskTurnRepository, admitted: AdmittedInput): SessionInput {
    const { inputId, clientRequestId, mode, turnId, acceptedTurnId } = admitted;
    const row = readTurnInput(inputId)!;
    const responseId = acceptedTurnId ?? (store.get(turnId) && turnId);
    return {
      inputId,
      clientRequestId,
      mode,
      input: [...(readSentInput(admitted) ?? admitted.input)],
      status: inputStatuses[row.state],
      ...(row.errorCode !== null && {
        error: { code: row.errorCode, message: row.errorMessage ?? row.errorCode },
      }),
      revision: row.version,
      ...(responseId !== undefined && { responseId }),
      createdAt: row.createdAt.toISOString(),
      updatedAt: row.updatedAt.toISOString(),
    };
  }

  #describe(store: NativeDeskTurnRepository, input: SessionInput) {
    const turn = input.responseId === undefined ? undefined : store.get(input.responseId);
    return { input, ...(turn && { response: store.project(this.#refresh(store, turn)) }) };
  }

  /** Returns the response that the turn belongs to. The user may send a failed message again, which gets another one. */
  #prepareExecution(
    store: NativeDeskTurnRepository,
    { session, target }: TaskSessionRecord,
    { ownerRunId, hostTurnId, startedAt }: RunningTurn,
  ): string {
    const asked = ownerRunId ?? hostTurnId;
    const hasEnded = isTerminalStatus(store.get(asked)?.status ?? 'queued');
    const id = hasEnded ? hostTurnId : asked;
    const { chatId, subChatId } = target;
    const runtimeEpoch = this.#epoch;
    if (!store.get(id)) {
      const { id: sessionId } = session;
      store.createDeskTurn({ id, sessionId, chatId, subChatId, inputId: null, runtimeEpoch });
    }
    const lifecycle = { startedAt: startedAt.toISOString() };
    store.update(id, { status: 'in_progress', runtimeEpoch, lifecycle });
    return id;
  }

  #noteMessage({ turnId, store, turn }: Run, messageId: string): void {
    if (store.get(turnId)?.lifecycle.userMessageIds.includes(messageId)) return;
    const { assistantMessageIds } = store.addUserMessage(turnId, messageId);
    const ids = new Set([...assistantMessageIds, turn.assistantMessageId]);
    store.update(turnId, { assistantMessageIds: [...ids] });
    this.#changes.emit({ turnId });
  }

  #followEvent(run: Run, event: AgentTurnEvent): void {
    const { turn, output } = run;
    switch (event.type) {
      case 'user.message':
        this.#noteMessage(run, event.messageId);
        break;
      case 'turn.completed': {
        const { forkCheckpoint } = event;
        this.#end(turn, { status: 'completed', ...(forkCheckpoint && { forkCheckpoint }) });
        break;
      }
      case 'turn.failed':
        this.#end(turn, { status: 'failed', message: event.error.message });
        break;
      case 'turn.cancelled':
        this.#end(turn, {
          status: turn.finalStatus === 'interrupted' ? 'incomplete' : 'cancelled',
        });
        break;
      case 'turn.started':
      case 'assistant.delta':
      case 'assistant.segment-finalized':
      case 'tool.started':
      case 'tool.updated':
      case 'tool.completed':
      case 'tool.failed':
      case 'tool.cancelled':
      case 'plan.updated':
      case 'form.available':
        output.follow(event);
    }
  }

  #end({ hostTurnId, assistantMessageId }: RunningTurn, ending: Ending): void {
    const { turnId, store, interactions } = this.#runs.get(hostTurnId)!;
    this.#runs.delete(hostTurnId);
    interactions.update([]);
    const { assistantMessageIds } = store.get(turnId)!;
    const ids = new Set([...assistantMessageIds, assistantMessageId]);
    store.update(turnId, { assistantMessageIds: [...ids] });
    this.#finish(store, turnId, ending);
  }

  /** Ends the response to a message whose turn was never followed. */
  #settleQueued(store: NativeDeskTurnRepository, turnId: string, outcome: TurnOutcome): void {
    if (store.get(turnId)?.status !== 'queued') return;
    if (outcome.type === 'turn.failed') {
      this.#finish(store, turnId, { status: 'failed', message: outcome.error.message });
    } else if (outcome.type === 'input.discarded' || outcome.type === 'turn.cancelled') {
      this.#finish(store, turnId, { status: 'cancelled' });
    }
  }

  #report(
    store: NativeDeskTurnRepository,
    turnId: string,
    event: Pick<ReliableRunEvent, 'type' | 'payload'>,
  ): string {
    const { type, payload } = event as ReliableRunEvent;
    const recorded = recordedEvents[type];
    if (!recorded) return '';
    const isCancelling = store.get(turnId)?.status === 'cancelling';
    const wait = (interaction: unknown, status: AgentResponseStatus) => ({
      lifecycle: { pendingInteraction: interaction as AgentResponse['pendingInteraction'] },
      ...(!isCancelling && { status }),
    });
    const change =
      type === 'run.interaction.required'
        ? wait(payload.interaction, 'waiting_interaction')
        : type === 'run.interaction.resolved'
          ? wait(undefined, 'in_progress')
          : {};
    store.append(turnId, recorded, payload, change);
    this.#changes.emit({ turnId });
    return '';
  }

  #finish(store: NativeDeskTurnRepository, turnId: string, ending: Ending): TaskTurn {
    const turn = store.get(turnId)!;
    if (isTerminalStatus(turn.status)) return turn;
    const { status } = ending;
    const details = {
      ...(status === 'failed' && {
        error: { code: 'INTERNAL_ERROR', message: ending.message } as const,
      }),
      ...(status === 'incomplete' && {
        incompleteDetails: { reason: 'runtime_restart' } as const,
      }),
    };
    const lifecycle = {
      ...details,
      completedAt: new Date().toISOString(),
      pendingInteraction: undefined,
      ...(status === 'completed' && { forkCheckpoint: ending.forkCheckpoint }),
    };
    store.append(turnId, 'response.output_text.done', {});
    store.append(turnId, 'response.output_item.done', {});
    const ended = store.append(turnId, `response.${status}`, details, { status, lifecycle });
    this.#changes.emit({ turnId });
    this.#deps.onAnswerChanged?.(ended.sessionId);
    return ended;
  }

  async *#readEvents(
    caller: AppCaller,
    responseId: string,
    {
      startingAfter,
      scope,
      includePreview = false,
      signal,
    }: {
      startingAfter: number;
      scope: LocalIdentityScope;
      includePreview?: boolean;
      signal?: AbortSignal;
    },
  ): AsyncGenerator<AgentResponseEvent, void> {
    const previews: PreviewAgentEvent[] = [];
    const streamId = randomUUID();
    let offset = 0;
    let hasNewEvents = true;
    let wake = (): void => {};
    const off = this.#changes.on(({ turnId, preview }) => {
      if (turnId !== responseId || (preview && !includePreview)) return;
      if (preview) previews.push(toPreview(preview, { streamId, offset: offset++ }));
      else hasNewEvents = true;
      if (previews.length > maxUnreadPreviews) previews.shift();
      wake();
    });
    const onAbort = (): void => wake();
    signal?.addEventListener('abort', onAbort);
    let cursor = startingAfter;
    let isEnded = false;
    try {
      while (!signal?.aborted) {
        const changed = new Promise<void>((resolve) => (wake = resolve));
        if (hasNewEvents) {
          hasNewEvents = false;
          const { turn, events } = runWithChatIdentityScope(scope, () => {
            const known = this.#requireTurn(caller, responseId);
            return { ...known, events: known.store.replay(known.turn, cursor) };
          });
          isEnded = isTerminalStatus(turn.status);
          for (const event of events) {
            cursor = event.sequenceNumber;
            yield event;
          }
        } else if (previews.length > 0) {
          yield previews.shift()!;
        } else if (isEnded) {
          return;
        } else {
          await changed;
          caller.assertCurrent();
        }
      }
    } finally {
      off();
      signal?.removeEventListener('abort', onAbort);
    }
  }
}

type ReportRunEvent = <Type extends RunEventType>(
  type: Type,
  payload: ReliableRunEvent<Type>['payload'],
) => string;

function toPreview(
  { type, payload, ownerRunId: responseId }: PreviewRunEvent,
  position: { streamId: string; offset: number },
): PreviewAgentEvent {
  const createdAt = new Date().toISOString();
  return {
    delivery: 'preview',
    responseId,
    ...position,
    createdAt,
    type: `response.${type}`,
    payload,
  };
}

function inputChanged(): AgentCapabilityError {
  const message = 'Native input changed or has already been submitted';
  return new AgentCapabilityError('REVISION_CONFLICT', message);
}
