import * as z from 'zod';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import type { AgentResponseEvent } from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppAgentDatabases } from '../database/database-manager.ts';
import type { RequestLimit } from '../request-limit.ts';
import { type AgentBinding, type AgentResponse, agentInputItemSchema } from '../response-model.ts';
import { AnswerReceipts } from './answer-receipts.ts';
import { type StreamOptions, streamResponseEvents } from './event-reader.ts';
import { QueueStore } from './queue-store.ts';
import { type EnsureConversation, RequestAdmission } from './request-admission.ts';
import { type AgentResponseContext, ResponseAccess, scopeOf } from './response-access.ts';
import { ResponseControl } from './response-control.ts';
import {
  normalizeAgentResponseInput,
  readCreateRequest,
  readInputRequest,
  readInputRevision,
  readListRequest,
} from './response-requests.ts';
import { ResponseRuns, type RunEnvironment } from './response-runs.ts';
import { ResponseAdmissionRepository, type ResponsePage } from './response-store.ts';
import type { RunOwner } from './run-owner.ts';
import type { SessionInput } from './session-input-rows.ts';
import { SessionInputService } from './session-inputs.ts';
import { type AgentSessionKey, SessionQueue } from './session-queue.ts';
import { WaitingInputs } from './waiting-inputs.ts';

interface Deps extends RunEnvironment {
  readonly databases: AppAgentDatabases;
  readonly owner: RunOwner;
  readonly ensureConversation: EnsureConversation;
  /** Throws `CAPABILITY_REVOKED` once the worker may no longer ask. */
  readonly assertBindingUsable: (binding: AgentBinding) => void;
  /** Returns whether the user has begun a correction of the input, which has to wait for it. */
  readonly isCorrected: (inputId: string) => boolean;
  readonly log: CategoryLogger;
  readonly now?: () => number;
  readonly limit: RequestLimit;
}

/** A message of the user to which the agent of a session answers. */
interface UserTurn {
  readonly turn: RunningTurn;
  readonly cwd: string;
  readonly messageId: string;
  readonly input: readonly unknown[];
}

/**
 * Runs the responses of applications' agents. Each is a run of the owner; what happens to it is stored here, so that
 * the application can read it again after a restart. A session answers one request at a time.
 */
export class AgentResponseService {
  readonly #deps: Deps;
  readonly #store: ResponseAdmissionRepository;
  readonly #queues: QueueStore;
  readonly #access: ResponseAccess;
  readonly #admission: RequestAdmission;
  readonly #control: ResponseControl;
  readonly #runs: ResponseRuns;
  /** Who has asked for the responses that have not ended. */
  readonly #bindings = new Map<string, AgentBinding>();
  /** The running responses that the user has asked for. */
  readonly #ofUser = new Set<string>();
  readonly #changed = new Emitter<AgentSessionKey>();
  /** The applications whose responses of earlier starts have been taken up. */
  readonly #recovered = new Set<string>();
  readonly queue = new SessionQueue({
    run: (session, responseId) => this.#runs.start(session, responseId),
    savePause: (session, reason) => this.#queues.savePause(session, reason),
  });
  readonly inputs: SessionInputService;
  /** Changes the inputs that no response has taken yet. */
  readonly waiting: WaitingInputs;

  constructor(deps: Deps) {
    const { databases, owner, log, now = Date.now } = deps;
    this.#deps = deps;
    this.#store = new ResponseAdmissionRepository(databases, { now });
    const store = this.#store;
    this.#queues = new QueueStore(databases);
    const nextTime = createAscendingClock(now);
    this.#access = new ResponseAccess({
      store,
      assertBindingUsable: deps.assertBindingUsable,
      ensureLifecycleLoaded: (appId) => this.ensureLifecycleLoaded(appId),
    });
    const access = this.#access;
    this.#admission = new RequestAdmission({
      store,
      ensureConversation: deps.ensureConversation,
      countWaiting: (appId) => this.queue.countWaiting(appId),
      nextTime,
      limit: deps.limit,
    });
    this.inputs = new SessionInputService({
      forApp: databases.forApp,
      dispatch: (scope, input, signal) => this.waiting.dispatch(scope, input, signal),
      onChange: (session) => {
        this.queue.notifyQueueChanged(session);
        // The change may belong to a transaction that goes on.
        if (this.queue.getQueueState(session).paused) queueMicrotask(() => this.#unpause(session));
      },
      onError: (error) =>
        log.error('Failed to hand over a session input', { error: errorMessage(error) }),
      nextTime,
    });
    this.#runs = new ResponseRuns({
      ...deps,
      store,
      inputs: this.inputs,
      onEnded: (session, responseId, end) => this.#finish(session, responseId, end),
      now,
    });
    this.waiting = new WaitingInputs({
      databases,
      access,
      admission: this.#admission,
      store,
      queues: this.#queues,
      inputs: this.inputs,
      runs: this.#runs,
      queue: this.queue,
      onStored: (scope, responseId) => this.#enqueue(scope, responseId),
      log,
    });
    this.#control = new ResponseControl({
      access,
      store,
      receipts: new AnswerReceipts(databases),
      runs: this.#runs,
      owner,
      isOfUser: (responseId) => this.#ofUser.has(responseId),
      now,
    });
  }

  /** Called when a session has got a response, and when that has ended. */
  get onChanged(): Emitter<AgentSessionKey>['on'] {
    return this.#changed.on;
  }

  get isCorrected(): Deps['isCorrected'] {
    return this.#deps.isCorrected;
  }

  /** Accepts a request, or returns the response that was accepted under the same client request id. */
  async create(context: AgentResponseContext, params: unknown): Promise<AgentResponse> {
    const assertUsable = this.#access.open(context);
    const scope = scopeOf(context);
    return this.#admission.create(scope, readCreateRequest(params), {
      assertUsable,
      onStored: (responseId) => {
        this.#bindings.set(responseId, context.binding);
        this.#enqueue(scope, responseId);
      },
    });
  }

  /**
   * Records the response to what the user has asked in a session, so that the application can read it like any other.
   * Only the user can stop it and answer its questions. A message that joins the turn belongs to the same response.
   */
  followUser(context: AgentResponseContext, { turn, cwd, messageId, ...message }: UserTurn): void {
    const { appId } = context.binding;
    this.#access.assertAvailable();
    this.ensureLifecycleLoaded(appId);
    const { hostTurnId: id } = turn;
    const { data: input = [] } = z.array(agentInputItemSchema).safeParse(message.input);
    const isNew = !this.#ofUser.has(id);
    const scope = scopeOf(context);
    if (isNew) {
      this.#admission.acceptTurn(scope, turn, { cwd, input });
      this.#ofUser.add(id);
      this.#changed.emit(scope);
    }
    this.#deps.owner.follow(turn, { messageId, input });
    if (isNew) this.#runs.resume(scope, id);
  }

  retrieve(context: AgentResponseContext, responseId: string): AgentResponse {
    this.#access.open(context);
    return this.#access.locate(context, responseId).response;
  }

  /** Returns the session that holds a response of the application. */
  findAppSession(appId: string, responseId: string): string | undefined {
    this.#access.assertAvailable();
    return this.#store.find(appId, responseId)?.scope.appSessionId;
  }

  listAppSession(context: AgentResponseContext, params?: unknown): ResponsePage {
    this.#access.open(context);
    const request = readListRequest(params);
    try {
      return this.#store.listAppSession(scopeOf(context), request);
    } catch (error) {
      if (errorMessage(error) !== 'Invalid Agent Response list cursor') throw error;
      const message = 'startingAfter is not a valid cursor';
      throw new AgentCapabilityError('INVALID_REQUEST', message, { param: 'startingAfter' });
    }
  }

  /** Returns the events of a response after the given one, and then each new one as it happens. */
  stream(
    context: AgentResponseContext,
    responseId: string,
    options?: StreamOptions,
  ): AsyncGenerator<AgentResponseEvent, void> {
    const source = { access: this.#access, store: this.#store, runs: this.#runs };
    return streamResponseEvents(source, context, responseId, options);
  }

  /** Cancels a response, and returns it once the cancellation is stored. */
  cancel(...request: Parameters<ResponseControl['cancel']>): Promise<AgentResponse> {
    return this.#control.cancel(...request);
  }

  /** Answers a question of the agent, and returns the response once the answer is stored. */
  respond(...request: Parameters<ResponseControl['respond']>): Promise<AgentResponse> {
    return this.#control.respond(...request);
  }

  /** Sends something to a session whose agent may be busy: guidance for the running response, or the next request. */
  input(context: AgentResponseContext, params: unknown): SessionInput {
    this.#access.open(context);
    return this.inputs.create(scopeOf(context), readInputRequest(params));
  }

  /** Changes what an application has sent, as long as it waits. */
  updateSentInput(context: AgentResponseContext, params: unknown): SessionInput {
    this.#access.open(context);
    const { inputId, expectedRevision, input } = readInputRevision(params);
    const change = { expectedRevision, input: normalizeAgentResponseInput(input) };
    const session = scopeOf(context);
    this.waiting.assertNotEdited(session, inputId);
    return this.waiting.update(session, inputId, change);
  }

  /** Withdraws what an application has sent, as long as it waits. */
  removeSentInput(context: AgentResponseContext, params: unknown): void {
    this.#access.open(context);
    const { inputId, expectedRevision } = readInputRevision(params);
    const session = scopeOf(context);
    this.waiting.assertNotEdited(session, inputId);
    this.waiting.remove(session, { inputId, expectedRevision });
  }

  /** Cancels the running response of a session, if there is one. */
  async stopActive(session: AgentSessionKey): Promise<void> {
    const { activeResponseId } = this.queue.getQueueState(session);
    if (activeResponseId) await this.#runs.requestCancel(activeResponseId, 'host:user_stop');
  }

  /** Ends the running responses that a worker has asked for, because the worker is gone. Waiting ones still run. */
  async invalidateBinding({ runtimeInstanceId, generation }: AgentBinding): Promise<void> {
    const lost = Array.from(this.#bindings).filter(
      ([responseId, binding]) =>
        binding.runtimeInstanceId === runtimeInstanceId &&
        binding.generation === generation &&
        this.#runs.isRunning(responseId),
    );
    await Promise.all(
      lost.map(async ([responseId, { appId }]) => {
        this.#runs.endByRestart(appId, responseId);
        await this.#runs.requestCancel(responseId, 'host:runtime_restart');
      }),
    );
  }

  /** Ends all responses of an application. Resolves once none of them uses its database any more. */
  async endApplication(appId: string): Promise<void> {
    if (!this.#recovered.has(appId)) return;
    await this.#endAll(appId, this.#store.listNonterminalResponseIds(appId));
    this.#recovered.delete(appId);
  }

  /** Ends the responses of a session and deletes all that was said there. The session itself stays. */
  async forgetConversation({ appId, appSessionId }: AgentSessionKey): Promise<void> {
    this.#access.assertAvailable();
    this.ensureLifecycleLoaded(appId);
    const session = { appId, appSessionId };
    await this.#endAll(appId, this.#store.listNonterminalResponseIds(appId, appSessionId));
    this.#store.deleteSession(session);
    this.#unpause(session);
    this.#changed.emit(session);
  }

  async #endAll(appId: string, responseIds: readonly string[]): Promise<void> {
    const running = responseIds.filter((id) => this.#runs.isRunning(id));
    // The end of a running response would start the next one.
    for (const responseId of responseIds) {
      if (!running.includes(responseId)) this.#runs.cancelQueued(appId, responseId);
    }
    await Promise.all(
      running.map((responseId) =>
        this.#runs.end(appId, responseId, { goesOn: this.#ofUser.has(responseId) }),
      ),
    );
  }

  /** Stops everything that uses the databases. */
  async dispose(): Promise<void> {
    this.#access.end();
    this.inputs.interrupt();
    this.queue.reset();
    await this.#runs.stop();
    await this.inputs.drain();
    this.#bindings.clear();
    this.#ofUser.clear();
    this.#recovered.clear();
    this.#store.reset();
  }

  /** Recovers the responses of earlier starts: queued ones run, and interrupted ones end as incomplete. */
  ensureLifecycleLoaded(appId: string): void {
    if (this.#recovered.has(appId)) return;
    const responseIds = this.#store.listNonterminalResponseIds(appId);
    this.#recovered.add(appId);
    const paused = this.#queues.listPauses(appId);
    for (const { reason, ...session } of paused) this.queue.pause(session, reason);
    for (const responseId of responseIds) this.#recover(appId, responseId);
    this.inputs.recover(appId);
    for (const session of paused) this.#unpause(session);
  }

  #recover(appId: string, responseId: string): void {
    try {
      const { scope, response } = this.#store.ensureLoaded(appId, responseId);
      if (response.status === 'queued') {
        const inputs = this.inputs.listOpen(scope);
        const input = inputs.find((open) => open.responseId === responseId);
        this.queue.add(scope, responseId, input && this.isCorrected(input.inputId));
      } else if (this.#deps.owner.inspectRun(responseId)) {
        this.queue.resumeActive(scope, responseId);
        this.#runs.resume(scope, responseId);
      } else {
        this.#runs.endByRestart(appId, responseId);
      }
    } catch (error) {
      const data = { appId, responseId, error: errorMessage(error) };
      this.#deps.log.error('Failed to resume a response', data);
      if (errorCode(error) === 'STORAGE_CORRUPTED') this.#store.setAside(appId, responseId);
    }
  }

  /** Lets a new response wait for its turn. */
  #enqueue(session: AgentSessionKey, responseId: string): void {
    this.#changed.emit(session);
    this.queue.add(session, responseId);
  }

  #finish(
    session: AgentSessionKey,
    responseId: string,
    { isStoppedByUser }: { readonly isStoppedByUser: boolean },
  ): void {
    // The user decides whether to go on with what waits.
    if (isStoppedByUser && this.inputs.hasPendingInput(session)) {
      this.queue.pause(session, 'user_stop');
    }
    this.#bindings.delete(responseId);
    this.#ofUser.delete(responseId);
    this.queue.finish(session, responseId);
    this.#changed.emit(session);
  }

  /** Without an input that waits, the user sees no paused queue and could not resume it. */
  #unpause(session: AgentSessionKey): void {
    if (this.#access.ended.aborted || this.inputs.hasPendingInput(session)) return;
    this.queue.resume(session);
  }
}

/** Returns a clock that is at least a millisecond later with each call, because lists are ordered by it. */
function createAscendingClock(now: () => number): () => string {
  let latest = 0;
  return () => {
    latest = Math.max(now(), latest + 1);
    return new Date(latest).toISOString();
  };
}
