import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import type { AgentResponseEvent } from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError, type AgentCapabilityErrorCode } from '#shared/apps/errors.ts';
import type { AnswerDisposition } from '../../owner/agent-run.ts';
import type { InteractionAnswer } from '../../owner/run-interactions.ts';
import { type AgentResponse, isTerminalStatus } from '../../response-model.ts';
import { type AppCaller, requireTaskSession } from './app-caller.ts';
import { type InputDeps, TaskInputs } from './task-inputs.ts';
import type { NativeDeskSessionRepository } from './task-sessions.ts';
import { readTurnEvents } from './turn-events.ts';
import { type RecorderDeps, TurnRecorder } from './turn-recorder.ts';
import type { NativeDeskTurnRepository, TaskTurnPage } from './task-turn-store.ts';
import type { TaskTurn } from './turn-rows.ts';

interface Deps extends RecorderDeps, InputDeps {
  readonly sessions: Pick<NativeDeskSessionRepository, 'retrieve' | 'findBySubChat'>;
  readonly chats: Pick<ChatSessions, 'submitter' | 'sessions' | 'queue'>;
}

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
  readonly inputs: TaskInputs;
  readonly #deps: Deps;
  readonly #recorder: TurnRecorder;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#recorder = new TurnRecorder(deps);
    this.inputs = new TaskInputs(deps, this.#recorder);
  }

  /** Removes the messages of an application that still wait, and stops the turns that it has asked for. */
  async revokeQueuedInputs(appId: string): Promise<void> {
    await this.inputs.revoke(appId);
    for (const { subChatId, ownerRunId } of this.#recorder.listRunning(appId)) {
      if (ownerRunId !== undefined) this.#deps.chats.sessions.cancel(subChatId, 'system');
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
    return this.#recorder.storeOf({ appId }).get(responseId)?.sessionId;
  }

  list(
    caller: AppCaller,
    sessionId: string,
    page?: TaskTurnPage,
  ): { readonly data: readonly AgentResponse[]; readonly hasMore: boolean } {
    requireTaskSession(this.#deps.sessions, caller, sessionId);
    const store = this.#recorder.storeOf(caller);
    const { rows, hasMore } = store.list(sessionId, page);
    return { data: rows.map((turn) => this.#project(store, turn)), hasMore };
  }

  /** Returns the latest responses in a conversation of an application, the oldest of them first. */
  readLatest(subChatId: string, count: number): readonly AgentResponse[] {
    const record = this.#deps.sessions.findBySubChat(subChatId);
    if (!record) return [];
    const store = this.#recorder.storeOf(record.creator);
    const { rows } = store.list(record.session.id, { limit: count, order: 'desc' });
    return rows.map((turn) => this.#project(store, turn)).toReversed();
  }

  /** Stops a turn that the application has asked for, or removes the message that waits for it. */
  async cancel(caller: AppCaller, responseId: string): Promise<AgentResponse> {
    const { store, turn } = this.#requireTurn(caller, responseId);
    const { queue, sessions } = this.#deps.chats;
    const { subChatId, inputId, status } = turn;
    if (isTerminalStatus(status)) return store.project(turn);
    const isQueued = status === 'queued' && inputId !== null;
    if (isQueued && (await queue.removeQueuedMessage(subChatId, inputId, caller.assertCurrent))) {
      this.#recorder.finish(store, responseId, { status: 'cancelled' });
    }
    // The message may have started its turn meanwhile.
    const running = this.#recorder.find(responseId)?.turn;
    if (running && running.ownerRunId === undefined) {
      const message = 'The user has asked for this response, and only the user can stop it';
      throw new AgentCapabilityError('PERMISSION_DENIED', message, { param: 'responseId' });
    }
    if (running && sessions.getRunningTurn(subChatId) === running && !running.stopped) {
      this.#recorder.noteCancelRequest(store, responseId);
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
    const running = this.#recorder.find(responseId);
    const disposition =
      running?.turn.ownerRunId === undefined
        ? 'not_respondable'
        : running.interactions.answer(answer).disposition;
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
    if (!isKnown) {
      const message = 'Response stream cursor is outside this Response';
      throw new AgentCapabilityError('INVALID_REQUEST', message, { param: 'startingAfter' });
    }
    return readTurnEvents(this.#recorder, {
      ...options,
      responseId,
      startingAfter,
      scope: requireChatIdentityScope(),
      assertCurrent: caller.assertCurrent,
      requireTurn: () => this.#requireTurn(caller, responseId),
    });
  }

  /** Records a turn from now on, if its conversation belongs to an application. Calling it again does nothing. */
  follow(turn: RunningTurn): void {
    this.#recorder.follow(turn);
  }

  /** Stops recording an application's turns, so that its database can be closed. The turns go on. */
  releaseApplication(appId: string): void {
    this.#recorder.releaseApplication(appId);
    this.inputs.releaseApplication(appId);
  }

  dispose(): void {
    this.#recorder.dispose();
    this.inputs.dispose();
  }

  #project(store: NativeDeskTurnRepository, turn: TaskTurn): AgentResponse {
    return store.project(this.#recorder.refresh(store, turn));
  }

  #requireTurn(
    caller: AppCaller,
    responseId: string,
  ): { readonly store: NativeDeskTurnRepository; readonly turn: TaskTurn } {
    caller.assertCurrent();
    const store = this.#recorder.storeOf(caller);
    const turn = store.get(responseId);
    if (!turn) {
      throw new AgentCapabilityError('RESPONSE_NOT_FOUND', 'Native Desk Response was not found');
    }
    requireTaskSession(this.#deps.sessions, caller, turn.sessionId);
    return { store, turn: this.#recorder.refresh(store, turn) };
  }
}
