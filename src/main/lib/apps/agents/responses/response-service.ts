import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import type { AgentResponseEvent, PreviewAgentEvent } from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError, type AgentCapabilityErrorCode } from '#shared/apps/errors.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppAgentDatabases } from '../database/database-manager.ts';
import type {
  Acknowledgement,
  AgentExecutionTarget,
  AnswerDisposition,
} from '../owner/agent-run.ts';
import {
  type AgentAcceptanceSnapshot,
  type AgentBinding,
  type AgentInputItem,
  type AgentResponse,
  type AgentResponseScope,
  agentInputItemSchema,
  createAgentResponseOptionsFingerprint,
  createAgentResponseRequestDigest,
  createAppSessionAgentResponseScope,
  isTerminalStatus,
} from '../response-model.ts';
import { assertAnswerable, readAnswer } from './answers.ts';
import {
  type CreateRequest,
  normalizeAgentResponseInput,
  readClientRequestId,
  readCreateRequest,
  readInputRequest,
  readInputRevision,
  readListRequest,
  readParams,
  readPlainText,
} from './response-requests.ts';
import type { StoredResponse } from './response-rows.ts';
import { ResponseRuns, type RunEnvironment } from './response-runs.ts';
import { ResponseAdmissionRepository, type ResponsePage } from './response-store.ts';
import type { RunOwner } from './run-owner.ts';
import { type SessionInput, SessionInputService } from './session-inputs.ts';
import { type AgentSessionKey, SessionQueue } from './session-queue.ts';

/** Who asks, and in which session. The signal fires when the worker that asks has ended. */
export interface AgentResponseContext {
  readonly binding: AgentBinding & { readonly signal?: AbortSignal };
  readonly agent: AgentAcceptanceSnapshot & { readonly scope?: AgentBinding };
  readonly appSessionId: string;
}

interface Deps extends RunEnvironment {
  readonly databases: AppAgentDatabases;
  readonly owner: RunOwner;
  /** Finds or creates the conversation in which the agent of a session works. */
  readonly ensureConversation: (
    session: AgentSessionKey & { readonly agent: AgentAcceptanceSnapshot },
  ) => Promise<AgentExecutionTarget>;
  /** Throws `CAPABILITY_REVOKED` once the worker may no longer ask. */
  readonly assertBindingUsable: (binding: AgentBinding) => void;
  /** Returns whether the user has begun a correction of the input, which has to wait for it. */
  readonly isCorrected: (inputId: string) => boolean;
  readonly log: CategoryLogger;
  readonly now?: () => number;
}

/** Tells whether two requests are the same. */
interface RequestIdentity {
  readonly requestDigest: string;
  readonly optionsFingerprint: string;
}

/** A message of the user to which the agent of a session answers. */
interface UserTurn {
  readonly turn: RunningTurn;
  readonly cwd: string;
  readonly messageId: string;
  readonly input: readonly unknown[];
}

interface CreateFlight extends RequestIdentity {
  readonly promise: Promise<AgentResponse>;
}

export interface StreamOptions {
  /** The number of the last event that the reader has. */
  readonly startingAfter?: number;
  readonly includePreview?: boolean;
  readonly signal?: AbortSignal;
}

const maxUnreadPreviews = 1000;
/** The requests of an application that wait are held in memory. */
const maxWaitingPerApp = 100;

const refusals: Partial<Record<AnswerDisposition, AgentCapabilityErrorCode>> = {
  not_respondable: 'INTERACTION_NOT_RESPONDABLE',
  type_mismatch: 'INTERACTION_TYPE_MISMATCH',
  expired: 'INTERACTION_EXPIRED',
  conflict: 'INTERACTION_CONFLICT',
  not_found: 'RESPONSE_NOT_FOUND',
};

/**
 * Runs the responses of applications' agents. Each is a run of the owner; what happens to it is stored here, so that
 * the application can read it again after a restart. A session answers one request at a time.
 */
export class AgentResponseService {
  readonly #deps: Deps;
  readonly #now: () => number;
  readonly #store: ResponseAdmissionRepository;
  readonly #queue = new SessionQueue({
    run: (session, responseId) => this.#runs.start(session, responseId),
    savePause: (session, reason) => this.#store.savePause(session, reason),
  });
  readonly #inputs: SessionInputService;
  readonly #runs: ResponseRuns;
  readonly #flights = new Map<string, CreateFlight>();
  readonly #conversations = new SingleFlight<string, AgentExecutionTarget>();
  /** Who has asked for the responses that have not ended. */
  readonly #bindings = new Map<string, AgentBinding>();
  /** The running responses that the user has asked for. */
  readonly #ofUser = new Set<string>();
  readonly #changed = new Emitter<AgentSessionKey>();
  /** The applications whose responses of earlier starts have been taken up. */
  readonly #recovered = new Set<string>();
  readonly #lifetime = new AbortController();
  #latestTime = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
    this.#store = new ResponseAdmissionRepository(deps.databases, { now: this.#now });
    this.#inputs = new SessionInputService({
      forApp: deps.databases.forApp,
      dispatch: (scope, input, signal) => this.#dispatchInput(scope, input, signal),
      onChange: (session) => {
        this.#queue.notifyQueueChanged(session);
        // The change may belong to a transaction that goes on.
        if (this.#queue.getQueueState(session).paused) queueMicrotask(() => this.#unpause(session));
      },
      onError: (error) =>
        deps.log.error('Failed to hand over a session input', { error: errorMessage(error) }),
      nextTime: () => this.#nextTime(),
    });
    this.#runs = new ResponseRuns({
      ...deps,
      store: this.#store,
      inputs: this.#inputs,
      onEnded: (session, responseId, { isStoppedByUser }) => {
        // The user decides whether to go on with what waits.
        if (isStoppedByUser && this.#inputs.hasPendingInput(session)) {
          this.#queue.pause(session, 'user_stop');
        }
        this.#bindings.delete(responseId);
        this.#ofUser.delete(responseId);
        this.#queue.finish(session, responseId);
        this.#changed.emit(session);
      },
      now: this.#now,
    });
  }

  /** Called when a session has got a response, and when that has ended. */
  get onChanged(): Emitter<AgentSessionKey>['on'] {
    return this.#changed.on;
  }

  get queue(): SessionQueue {
    return this.#queue;
  }

  get inputs(): SessionInputService {
    return this.#inputs;
  }

  get isCorrected(): Deps['isCorrected'] {
    return this.#deps.isCorrected;
  }

  /** Accepts a request, or returns the response that was accepted under the same client request id. */
  async create(context: AgentResponseContext, params: unknown): Promise<AgentResponse> {
    const assertUsable = this.#open(context);
    const request = readCreateRequest(params);
    const scope = scopeOf(context);
    const identity = identify(scope.agent, request);
    const accepted = this.#findAccepted(scope, request, identity);
    if (accepted) return accepted;
    const key = flightKey(scope, request);
    const { requestDigest } = identity;
    const { binding } = context;
    // No wait may come before this, or a repetition at the same moment would start a second response.
    const promise = this.#accept(scope, request, { requestDigest, binding, assertUsable });
    const flight = { ...identity, promise };
    this.#flights.set(key, flight);
    try {
      return await promise;
    } finally {
      if (this.#flights.get(key) === flight) this.#flights.delete(key);
    }
  }

  /**
   * Records the response to what the user has asked in a session, so that the application can read it like any other.
   * Only the user can stop it and answer its questions. A message that joins the turn belongs to the same response.
   */
  followUser(context: AgentResponseContext, { turn, cwd, messageId, ...message }: UserTurn): void {
    const { appId } = context.binding;
    this.#assertAvailable();
    this.ensureLifecycleLoaded(appId);
    const { chatId, subChatId, hostTurnId: id, startedAt } = turn;
    const { data: input = [] } = z.array(agentInputItemSchema).safeParse(message.input);
    const isNew = !this.#ofUser.has(id);
    const scope = scopeOf(context);
    if (isNew) {
      const response: AgentResponse = {
        ...this.#createResponse(scope, { id, input }),
        status: 'in_progress',
        startedAt: startedAt.toISOString(),
      };
      this.#store.create({ scope, target: { chatId, subChatId, cwd }, response });
      this.#ofUser.add(id);
      this.#changed.emit(scope);
    }
    this.#deps.owner.follow(turn, { messageId, input });
    if (isNew) this.#runs.resume(scope, id);
  }

  retrieve(context: AgentResponseContext, responseId: string): AgentResponse {
    this.#open(context);
    return this.#locate(context, responseId).response;
  }

  /** Returns the session that holds a response of the application. */
  findAppSession(appId: string, responseId: string): string | undefined {
    this.#assertAvailable();
    return this.#store.find(appId, responseId)?.scope.appSessionId;
  }

  listAppSession(context: AgentResponseContext, params?: unknown): ResponsePage {
    this.#open(context);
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
    { startingAfter = 0, includePreview = false, signal }: StreamOptions = {},
  ): AsyncGenerator<AgentResponseEvent, void> {
    this.#open(context);
    this.#locate(context, responseId);
    if (!Number.isSafeInteger(startingAfter) || startingAfter < 0) {
      const message = 'startingAfter must be the number of an event';
      throw new AgentCapabilityError('INVALID_REQUEST', message, { param: 'startingAfter' });
    }
    return this.#readEvents(context, responseId, startingAfter, includePreview, signal);
  }

  /** Cancels a response, and returns it once the cancellation is stored. */
  async cancel(
    context: AgentResponseContext,
    responseId: string,
    params: unknown,
  ): Promise<AgentResponse> {
    const assertUsable = this.#open(context);
    const clientRequestId = readClientRequestId(readParams(params, 'cancel').clientRequestId);
    const { scope, response } = this.#locate(context, responseId);
    if (isTerminalStatus(response.status)) throw alreadyTerminal();
    if (this.#ofUser.has(responseId)) {
      const message = 'The user has asked for this response, and only the user can stop it';
      throw new AgentCapabilityError('PERMISSION_DENIED', message, { param: 'responseId' });
    }
    if (this.#runs.isRunning(responseId)) {
      const result = await this.#runs.requestCancel(responseId, clientRequestId);
      await this.#awaitAcceptance(context, responseId, result, 'cancel request');
      assertUsable();
    } else {
      this.#runs.cancelQueued(scope.appId, responseId);
    }
    return this.#locate(context, responseId).response;
  }

  /** Answers a question of the agent, and returns the response once the answer is stored. */
  async respond(
    context: AgentResponseContext,
    responseId: string,
    params: unknown,
  ): Promise<AgentResponse> {
    const assertUsable = this.#open(context);
    const request = readParams(params, 'respond');
    const clientResponseId = readClientRequestId(request.clientResponseId, 'clientResponseId');
    const interactionId = readClientRequestId(request.interactionId, 'interactionId');
    const answer = readAnswer(request.response);
    const { scope, response } = this.#locate(context, responseId);
    const answerDigest = canonicalJsonDigest(answer);
    const receipt = this.#store.getInteractionReceipt(scope.appId, responseId, clientResponseId);
    if (receipt) {
      const isSame =
        receipt.interactionId === interactionId && receipt.answerDigest === answerDigest;
      if (isSame) return response;
      const message = 'The accepted answer differs from this retry';
      throw new AgentCapabilityError('INTERACTION_CONFLICT', message);
    }
    if (isTerminalStatus(response.status)) throw alreadyTerminal();
    if (this.#ofUser.has(responseId)) {
      const message = 'The agent has asked the user';
      throw new AgentCapabilityError('INTERACTION_NOT_RESPONDABLE', message);
    }
    if (response.pendingInteraction) {
      assertAnswerable(response.pendingInteraction, interactionId, answer, this.#now());
    }
    const result = await this.#deps.owner.respondToInteraction({
      ownerRunId: responseId,
      interactionId,
      clientResponseId,
      response: answer,
    });
    if (isAccepted(result)) {
      const accepted = { interactionId, answerDigest };
      this.#store.saveInteractionReceipt(scope.appId, responseId, clientResponseId, accepted);
    }
    await this.#awaitAcceptance(context, responseId, result, 'interaction response');
    assertUsable();
    return this.#locate(context, responseId).response;
  }

  /** Sends something to a session whose agent may be busy: guidance for the running response, or the next request. */
  input(context: AgentResponseContext, params: unknown): SessionInput {
    this.#open(context);
    return this.#inputs.create(scopeOf(context), readInputRequest(params));
  }

  /** Changes what an application has sent, as long as it waits. */
  updateSentInput(context: AgentResponseContext, params: unknown): SessionInput {
    this.#open(context);
    const { inputId, expectedRevision, input } = readInputRevision(params);
    const change = { expectedRevision, input: normalizeAgentResponseInput(input) };
    this.#assertNotEdited(scopeOf(context), inputId);
    return this.updateInput(scopeOf(context), inputId, change);
  }

  /** Withdraws what an application has sent, as long as it waits. */
  removeSentInput(context: AgentResponseContext, params: unknown): void {
    this.#open(context);
    const { inputId, expectedRevision } = readInputRevision(params);
    this.#assertNotEdited(scopeOf(context), inputId);
    this.removeInput(scopeOf(context), { inputId, expectedRevision });
  }

  #assertNotEdited(session: AgentSessionKey, inputId: string): void {
    const { responseId } = this.#inputs.get(session, inputId);
    if (responseId === undefined || !this.#queue.isHeld(session, responseId)) return;
    throw new AgentCapabilityError('REVISION_CONFLICT', 'The user is editing this input');
  }

  /** Changes what a waiting input says. */
  updateInput(
    session: AgentSessionKey,
    inputId: string,
    change: { expectedRevision: number; input: AgentInputItem[] },
  ): SessionInput {
    this.#assertAvailable();
    const { responseId } = this.#inputs.get(session, inputId);
    const database = this.#deps.databases.forApp(session.appId);
    return database
      .transaction(() => {
        const updated = this.#inputs.update(session, inputId, change);
        if (responseId) this.#store.updateQueuedInput(session.appId, responseId, change.input);
        return updated;
      })
      .immediate();
  }

  /** Removes an input that no response has taken yet. */
  removeInput(
    session: AgentSessionKey,
    request: { inputId: string; expectedRevision: number },
  ): void {
    this.#assertAvailable();
    const { responseId, status } = this.#inputs.get(session, request.inputId);
    if (responseId && status === 'pending') {
      this.#runs.cancelQueued(session.appId, responseId, () =>
        this.#inputs.remove(session, request),
      );
    } else {
      this.#inputs.remove(session, request);
    }
  }

  retryInput(session: AgentSessionKey, inputId: string, expectedRevision: number): SessionInput {
    this.#assertAvailable();
    return this.#inputs.retry(session, inputId, expectedRevision);
  }

  /** Offers a waiting input to the running response. It is answered on its own if that does not take it. */
  steerInput(session: AgentSessionKey, inputId: string, expectedRevision: number): void {
    this.#assertAvailable();
    const { responseId } = this.#inputs.get(session, inputId);
    const turnIntoSteer = (): void =>
      this.#inputs.turnIntoSteer(session, inputId, expectedRevision);
    if (responseId) this.#runs.cancelQueued(session.appId, responseId, turnIntoSteer);
    else turnIntoSteer();
    this.#inputs.dispatch(session, inputId);
  }

  /** Changes the order of waiting responses. Returns false if the queue has changed since the given revision. */
  reorderQueue(
    session: AgentSessionKey,
    responseIds: readonly string[],
    expectedQueueRevision: number,
  ): boolean {
    if (!this.#queue.reorderQueue(session, responseIds, expectedQueueRevision)) return false;
    this.#store.saveQueueOrder(session.appId, this.#queue.getQueueState(session).waiting);
    return true;
  }

  /** Cancels the running response of a session, if there is one. */
  async stopActive(session: AgentSessionKey): Promise<void> {
    const { activeResponseId } = this.#queue.getQueueState(session);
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
    this.#assertAvailable();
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
    this.#lifetime.abort();
    this.#inputs.interrupt();
    this.#queue.reset();
    await this.#runs.stop();
    await this.#inputs.drain();
    this.#flights.clear();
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
    const paused = this.#store.listPauses(appId);
    for (const { reason, ...session } of paused) this.#queue.pause(session, reason);
    for (const responseId of responseIds) this.#recover(appId, responseId);
    this.#inputs.recover(appId);
    for (const session of paused) this.#unpause(session);
  }

  #recover(appId: string, responseId: string): void {
    try {
      const { scope, response } = this.#store.ensureLoaded(appId, responseId);
      if (response.status === 'queued') {
        const inputs = this.#inputs.listOpen(scope);
        const input = inputs.find((open) => open.responseId === responseId);
        this.#queue.add(scope, responseId, input && this.isCorrected(input.inputId));
      } else if (this.#deps.owner.inspectRun(responseId)) {
        this.#queue.resumeActive(scope, responseId);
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

  #assertAvailable(): void {
    if (!this.#lifetime.signal.aborted) return;
    throw new AgentCapabilityError('RUNTIME_UNAVAILABLE', 'agent responses are unavailable');
  }

  /** Returns a check that fails once the caller is gone. */
  #captureUsability({ binding }: AgentResponseContext): () => void {
    return () => {
      this.#assertAvailable();
      if (binding.signal?.aborted) {
        const message = 'agent capability binding is no longer active';
        throw new AgentCapabilityError('CAPABILITY_REVOKED', message);
      }
      this.#deps.assertBindingUsable(binding);
    };
  }

  /** Begins an operation. The returned check runs again after each wait. */
  #open(context: AgentResponseContext): () => void {
    const assertUsable = this.#captureUsability(context);
    assertUsable();
    this.ensureLifecycleLoaded(context.binding.appId);
    return assertUsable;
  }

  /** Finds a response of the caller's own session. An update may have changed the session's agent since. */
  #locate({ binding, appSessionId }: AgentResponseContext, responseId: string): StoredResponse {
    const stored = this.#store.find(binding.appId, readClientRequestId(responseId, 'responseId'));
    const isOurs =
      stored?.scope.appSessionId === appSessionId &&
      stored.scope.principalType === binding.principal.type &&
      stored.scope.principalId === binding.principal.id;
    if (isOurs) return stored;
    const message = 'Agent Response was not found';
    throw new AgentCapabilityError('RESPONSE_NOT_FOUND', message, { param: 'responseId' });
  }

  #findAccepted(
    scope: AgentResponseScope,
    request: CreateRequest,
    identity: RequestIdentity,
  ): AgentResponse | Promise<AgentResponse> | undefined {
    const known = this.#store.retrieveAcceptedAdmission(scope.appId, admissionKey(scope, request));
    const flight = this.#flights.get(flightKey(scope, request));
    const accepted = known ?? flight;
    if (!accepted) return undefined;
    // An update of the application may have changed the session's agent since the first request.
    const { requestDigest, optionsFingerprint } =
      known && !isDeepStrictEqual(known.response.agent, scope.agent)
        ? identify(known.response.agent, request)
        : identity;
    const isSame =
      accepted.requestDigest === requestDigest &&
      accepted.optionsFingerprint === optionsFingerprint;
    if (isSame) return known?.response ?? flight?.promise;
    const message = 'clientRequestId was already used with a different request';
    throw new AgentCapabilityError('IDEMPOTENCY_CONFLICT', message, { param: 'clientRequestId' });
  }

  async #accept(
    scope: AgentResponseScope,
    request: CreateRequest,
    {
      requestDigest,
      binding,
      assertUsable,
      onStore,
    }: {
      requestDigest: string;
      binding?: AgentBinding;
      assertUsable: () => void;
      /** Runs in the transaction that stores the response. */
      onStore?: (responseId: string) => void;
    },
  ): Promise<AgentResponse> {
    const { clientRequestId: _clientRequestId, input, ...options } = request;
    const session = JSON.stringify([scope.appId, scope.appSessionId]);
    this.#assertRoom(scope.appId);
    const target = await this.#conversations.run(session, () =>
      this.#deps.ensureConversation(scope),
    );
    assertUsable();
    this.#assertRoom(scope.appId);
    const response: AgentResponse = {
      ...this.#createResponse(scope, { id: randomUUID(), input }),
      ...options,
      contentRefs: options.contentRefs && [...options.contentRefs],
    };
    if (!response.contentRefs) delete response.contentRefs;
    const admission = { idempotencyKey: admissionKey(scope, request), requestDigest };
    this.#store.create({ scope, target, response, admission }, () => onStore?.(response.id));
    if (binding) this.#bindings.set(response.id, binding);
    this.#changed.emit(scope);
    this.#queue.add(scope, response.id);
    return response;
  }

  /** Without an input that waits, the user sees no paused queue and could not resume it. */
  #unpause(session: AgentSessionKey): void {
    if (this.#lifetime.signal.aborted || this.#inputs.hasPendingInput(session)) return;
    this.#queue.resume(session);
  }

  #createResponse(
    { appSessionId, agent }: AgentResponseScope,
    { id, input }: { readonly id: string; readonly input: readonly AgentInputItem[] },
  ): AgentResponse {
    return {
      id,
      sessionId: appSessionId,
      agent,
      status: 'queued',
      createdAt: this.#nextTime(),
      input: [...input],
      output: [],
      latestSequenceNumber: 1,
    };
  }

  #assertRoom(appId: string): void {
    if (this.#queue.countWaiting(appId) < maxWaitingPerApp) return;
    const message = `No more than ${maxWaitingPerApp} requests can wait for an answer`;
    throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
  }

  /** Returns the current time, at least a millisecond after the last one, because lists are ordered by it. */
  #nextTime(): string {
    this.#latestTime = Math.max(this.#now(), this.#latestTime + 1);
    return new Date(this.#latestTime).toISOString();
  }

  /** Gives an input to the running response, or has it answered by a response of its own. */
  async #dispatchInput(
    scope: AgentResponseScope,
    input: SessionInput,
    signal: AbortSignal,
  ): Promise<void> {
    const { activeResponseId } = this.#queue.getQueueState(scope);
    const text = input.mode === 'steer' ? steerTextOf(input) : undefined;
    if (text && activeResponseId) {
      this.#inputs.submitSteer(scope, input, activeResponseId);
      if (await this.#deliverSteer(scope, input, activeResponseId, text)) return;
    }
    const request: CreateRequest = {
      // `assignResponse` ensures that the input gets only one response.
      clientRequestId: `input:${randomUUID()}`,
      input: input.input,
      ...(input.context !== undefined && { context: input.context }),
    };
    await this.#accept(scope, request, {
      requestDigest: identify(scope.agent, request).requestDigest,
      assertUsable: () => {
        this.#assertAvailable();
        signal.throwIfAborted();
      },
      onStore: (responseId) => this.#inputs.assignResponse(scope, input, responseId),
    });
  }

  /** Returns false if the input waits again, because the response did not take it. */
  async #deliverSteer(
    session: AgentSessionKey,
    steer: SessionInput,
    responseId: string,
    text: string,
  ): Promise<boolean> {
    const { signal } = this.#lifetime;
    try {
      const result = this.#runs.steer(responseId, steer.inputId, text);
      if (await untilAborted(result, signal)) {
        this.#inputs.confirmSteer(session, steer.inputId);
        return true;
      }
    } catch (error) {
      // What the agent has not read by then is handed over again.
      if (signal.aborted) return true;
      const data = { responseId, error: errorMessage(error) };
      this.#deps.log.warn('Failed to steer a response', data);
    }
    return !this.#inputs.restoreUndeliveredSteer(session, steer, responseId);
  }

  /** Waits until the event is stored that records what the owner has accepted. Throws if it has refused. */
  async #awaitAcceptance(
    { binding }: AgentResponseContext,
    responseId: string,
    { disposition, barrierSourceEventId }: Acknowledgement<AnswerDisposition>,
    subject: string,
  ): Promise<void> {
    const refusal = refusals[disposition];
    if (refusal) {
      throw new AgentCapabilityError(refusal, `Agent Owner rejected ${subject}: ${disposition}`);
    }
    if (barrierSourceEventId !== undefined) {
      await this.#awaitBarrier(binding, responseId, barrierSourceEventId);
    }
    if (disposition === 'run_terminal') throw alreadyTerminal();
  }

  async #awaitBarrier(
    { appId, signal }: AgentResponseContext['binding'],
    responseId: string,
    sourceEventId: string,
  ): Promise<void> {
    const ended = AbortSignal.any([this.#lifetime.signal, ...(signal ? [signal] : [])]);
    const wait = this.#store.waitForSourceEvent(appId, responseId, sourceEventId, ended);
    const result = await wait;
    if (result === 'journaled') return;
    this.#assertAvailable();
    if (result === 'aborted') {
      const message = 'runtime stopped before the reliable event barrier completed';
      throw new AgentCapabilityError('RUNTIME_UNAVAILABLE', message);
    }
    if (this.#store.isTerminal(appId, responseId)) {
      const message = 'Agent response ended before the operation was committed';
      throw new AgentCapabilityError('RESPONSE_TERMINAL', message);
    }
    const message = 'agent reliable event source failed before the barrier completed';
    throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
  }

  async *#readEvents(
    context: AgentResponseContext,
    responseId: string,
    startingAfter: number,
    includePreview: boolean,
    signal?: AbortSignal,
  ): AsyncGenerator<AgentResponseEvent, void> {
    const { appId, signal: bindingSignal } = context.binding;
    const assertUsable = this.#captureUsability(context);
    const ended = AbortSignal.any(
      [this.#lifetime.signal, bindingSignal, signal].filter((one) => one !== undefined),
    );
    const previews: { after: number; event: PreviewAgentEvent }[] = [];
    const stopPreviews = includePreview
      ? this.#runs.onPreview((preview) => {
          if (preview.event.responseId !== responseId) return;
          previews.push(preview);
          if (previews.length > maxUnreadPreviews) previews.shift();
        })
      : undefined;
    let cursor = startingAfter;
    try {
      while (!signal?.aborted) {
        assertUsable();
        const { event, version, terminal } = this.#store.readNext(appId, responseId, cursor);
        // A preview comes before the stored events that followed it.
        if (previews[0] && (!event || previews[0].after < event.sequenceNumber)) {
          yield previews.shift()!.event;
        } else if (event) {
          cursor = event.sequenceNumber;
          yield event;
        } else if (terminal) {
          return;
        } else {
          await this.#store.waitForChange(appId, responseId, version, ended);
        }
      }
    } finally {
      stopPreviews?.();
      this.#store.release(responseId);
    }
  }
}

function scopeOf({ binding, agent, appSessionId }: AgentResponseContext): AgentResponseScope {
  const identify = ({ appId, runtimeInstanceId, generation, principal }: AgentBinding) => ({
    appId,
    runtimeInstanceId,
    generation,
    principal: { type: principal.type, id: principal.id },
  });
  const { scope, ...acceptance } = agent;
  return createAppSessionAgentResponseScope({
    binding: identify(binding),
    agent: { ...acceptance, ...(scope && { scope: identify(scope) }) },
    appSessionId,
  });
}

/** A session outlives the version of its agent, and so do the ids of its requests. */
function admissionKey(
  { appSessionId }: AgentSessionKey,
  { clientRequestId }: Pick<CreateRequest, 'clientRequestId'>,
): string {
  return `${appSessionId}\0${clientRequestId}`;
}

function flightKey(scope: AgentSessionKey, request: CreateRequest): string {
  return `${scope.appId}\0${admissionKey(scope, request)}`;
}

function identify(agent: AgentAcceptanceSnapshot, request: CreateRequest): RequestIdentity {
  const { input, context, contentRefs } = request;
  return {
    requestDigest: createAgentResponseRequestDigest(agent, input, context, contentRefs),
    optionsFingerprint: createAgentResponseOptionsFingerprint(context, contentRefs),
  };
}

function steerTextOf({ input, context }: SessionInput): string | undefined {
  return context === undefined ? readPlainText(input) : undefined;
}

function isAccepted({ disposition }: Acknowledgement<AnswerDisposition>): boolean {
  return disposition === 'accepted' || disposition === 'already_accepted';
}

function alreadyTerminal(): AgentCapabilityError {
  return new AgentCapabilityError('RESPONSE_TERMINAL', 'agent response is already terminal');
}
