import { randomUUID } from 'node:crypto';
import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { TurnOutcome } from '#main/lib/chat-sessions/turns/turn-outcomes.ts';
import { readTurnInput } from '#main/lib/data/turn-inputs/turn-input-rows.ts';
import { submitWithSensitiveCheck } from '#main/lib/security/sensitive-data.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { TurnInputState } from '#shared/turn-inputs.ts';
import { toTurnMessage } from '../../owner/run-input.ts';
import {
  type AgentInputItem,
  type AgentResponse,
  createAgentResponseRequestDigest,
} from '../../response-model.ts';
import type { RequestLimit } from '../../request-limit.ts';
import type { SessionInput } from '../../responses/session-input-rows.ts';
import { type AppCaller, requireTaskSession } from './app-caller.ts';
import type { NativeDeskSessionRepository, TaskSessionRecord } from './task-sessions.ts';
import { readSentInput } from './turn-contents.ts';
import type { TurnRecorder } from './turn-recorder.ts';
import type { NativeDeskTurnRepository } from './task-turn-store.ts';
import type { AdmittedInput, TaskRequest } from './turn-rows.ts';

export interface InputDeps {
  readonly sessions: Pick<NativeDeskSessionRepository, 'retrieve'>;
  readonly chats: Pick<ChatSessions, 'submitter' | 'queue'>;
  /** Returns the directory of the chat's attachments, which it creates. */
  readonly getUploadsDirectory: (chatId: string) => Promise<string>;
  /** Protects the secrets in a message that an application has changed. */
  readonly checkMessage?: typeof submitWithSensitiveCheck;
  readonly limit: RequestLimit;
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

/** Lets applications send messages to the tasks that they have opened, and change them as long as they wait. */
export class TaskInputs {
  readonly #deps: InputDeps;
  readonly #recorder: TurnRecorder;
  /** The applications whose messages wait, by the responses to them. */
  readonly #waiting = new Map<string, string>();
  readonly #submissions = new KeyedMutex();

  constructor(deps: InputDeps, recorder: TurnRecorder) {
    this.#deps = deps;
    this.#recorder = recorder;
  }

  /** Sends a message. A repeated request sends nothing again. The response is absent if the message joins a turn. */
  submit(
    caller: AppCaller,
    request: TaskInputRequest,
  ): Promise<{ readonly input: SessionInput; readonly response?: AgentResponse }> {
    const { sessionId, clientRequestId } = request;
    return this.#submissions.run(JSON.stringify([sessionId, clientRequestId]), () =>
      this.#submit(caller, request),
    );
  }

  async #submit(
    caller: AppCaller,
    { sessionId, clientRequestId, mode, ...asked }: TaskInputRequest,
  ): Promise<{ readonly input: SessionInput; readonly response?: AgentResponse }> {
    const { input, context, contentRefs } = asked;
    const { session, target } = this.#requireSession(caller, sessionId);
    const store = this.#recorder.storeOf(caller);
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
    this.#deps.limit.count(caller.appId);
    const { chatId, subChatId } = target;
    const message = await this.#toMessage(caller, { session, target }, input);
    this.#requireSession(caller, sessionId);
    const ids = { inputId: randomUUID(), turnId: randomUUID() };
    const identity = { ...ids, sessionId, chatId, subChatId, clientRequestId, mode };
    const admitted = { ...identity, requestDigest, input };
    store.prepareInput(admitted, asked, this.#recorder.epoch);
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
    const store = this.#recorder.storeOf(caller);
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

  /** Removes the messages of an application that still wait. */
  async revoke(appId: string): Promise<void> {
    for (const { subChatId, inputId } of this.#recorder.storeOf({ appId }).revocableAdmissions()) {
      await this.#deps.chats.queue.removeQueuedMessage(subChatId, inputId);
    }
  }

  /** Stops waiting for the turns of an application's messages, so that its database can be closed. */
  releaseApplication(appId: string): void {
    for (const [turnId, owner] of this.#waiting) {
      if (owner === appId) this.#waiting.delete(turnId);
    }
  }

  dispose(): void {
    this.#waiting.clear();
  }

  #requireSession(caller: AppCaller, sessionId: string): TaskSessionRecord {
    return requireTaskSession(this.#deps.sessions, caller, sessionId);
  }

  #requireInput(caller: AppCaller, { sessionId, inputId, expectedRevision }: InputRevision) {
    const record = this.#requireSession(caller, sessionId);
    const store = this.#recorder.storeOf(caller);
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
    return { input, ...(turn && { response: store.project(this.#recorder.refresh(store, turn)) }) };
  }

  /** Ends the response to a message whose turn was never followed. */
  #settleQueued(store: NativeDeskTurnRepository, turnId: string, outcome: TurnOutcome): void {
    if (store.get(turnId)?.status !== 'queued') return;
    if (outcome.type === 'turn.failed') {
      const { message } = outcome.error;
      this.#recorder.finish(store, turnId, { status: 'failed', message });
    } else if (outcome.type === 'input.discarded' || outcome.type === 'turn.cancelled') {
      this.#recorder.finish(store, turnId, { status: 'cancelled' });
    }
  }
}

function inputChanged(): AgentCapabilityError {
  const message = 'Native input changed or has already been submitted';
  return new AgentCapabilityError('REVISION_CONFLICT', message);
}
