import {
  captureLocalIdentityScope,
  getChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { SubmittedTurn } from '#main/lib/chat-sessions/queue/turn-submitter.ts';
import type { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import type { TurnOutcome } from '#main/lib/chat-sessions/turns/turn-outcomes.ts';
import {
  type TurnInputSubmission,
  turnInputRepository,
} from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { PendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import type { AgentConnectorFailure } from '#shared/apps/agents/response-events.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type {
  AgentTurnEvent,
  TerminalAgentTurnEvent,
} from '#shared/chat-session/agent-turn-events.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AgentInputItem } from '../response-model.ts';
import type {
  Acknowledgement,
  AnswerDisposition,
  CancelDisposition,
  OwnerCommand,
  PreviewRunEvent,
  RegisteredAgentProfile,
  ReliableRunEvent,
  RunEventType,
} from './agent-run.ts';
import { isTerminalRunEvent, PreviewEventFeed, ReliableOutbox } from './run-feeds.ts';
import { assertRegisteredAgentCommand, textInput, toTurnMessage } from './run-input.ts';
import { type InteractionAnswer, RunInteractions } from './run-interactions.ts';
import { readStoredAnswer, RunOutput } from './run-output.ts';
import { RunSteers } from './run-steers.ts';
import { RegisteredAgentToolScopes } from './tool-scopes.ts';

const maxPreviewEventsPerRun = 256;

interface Run {
  readonly ownerRunId: string;
  /** Absent for a run that was begun before the application's last start, and for what the user has asked. */
  readonly command?: OwnerCommand;
  readonly target: { readonly chatId: string; readonly subChatId: string };
  readonly identityScope: LocalIdentityScope;
  readonly output: RunOutput;
  readonly interactions: RunInteractions;
  readonly steers: RunSteers;
  /** Everything that the agent has been told. */
  readonly input: AgentInputItem[];
  /** Absent for what the user has asked. */
  submission?: Promise<SubmittedTurn>;
  turn?: RunningTurn;
  isFollowedFromStart: boolean;
  /** The ids of the events that record the cancellation and the end. */
  cancelBarrier?: string;
  terminalBarrier?: string;
}

interface Deps {
  chats: Pick<ChatSessions, 'submitter' | 'sessions' | 'queue'>;
  turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
  interactions: Pick<DefaultRuntimeInteractionCoordinator, 'onChanged'>;
  approvals: Pick<PendingApprovals, 'respond'>;
  /** Returns the directory of the chat's attachments, which it creates. */
  getUploadsDirectory: (chatId: string) => Promise<string>;
  log: CategoryLogger;
}

/**
 * Runs the responses of applications' agents as turns of ordinary conversations. The message that starts a run has the id
 * of the response, so that a repeated start finds it. Call all operations as the identity that owns the responses.
 */
export class AgentOwner {
  readonly toolScopes = new RegisteredAgentToolScopes();
  readonly #deps: Deps;
  readonly #runs = new Map<string, Run>();
  readonly #runsByTurn = new Map<string, Run>();
  readonly #outbox = new ReliableOutbox();
  readonly #previews = new PreviewEventFeed(maxPreviewEventsPerRun);
  readonly #activationFailures = new Map<string, string>();
  readonly #subscriptions: readonly Dispose[];

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#subscriptions = [
      deps.turnEvents.subscribe((subChatId, event) => {
        if (event.type === 'turn.started') this.#followTurn(subChatId);
        const run = this.#runsByTurn.get(event.turnId);
        if (event.type === 'user.message') this.#noteMessage(run, event.messageId);
        else run?.output.follow(event);
        if (run && !run.submission && isTurnEnd(event)) void this.#followOutcome(run, event);
      }),
      deps.interactions.onChanged(({ subChatId, pendingInteractions }) => {
        const turnId = deps.chats.sessions.getRunningTurn(subChatId)?.hostTurnId ?? '';
        this.#runsByTurn.get(turnId)?.interactions.update(pendingInteractions);
      }),
    ];
  }

  /** Resolves once the conversation has accepted the run. A repeated start submits nothing again. */
  async start(command: OwnerCommand): Promise<void> {
    const { ownerRunId, registeredAgent } = command;
    const known = this.#runs.get(ownerRunId);
    if (known) {
      await known.submission;
      return;
    }
    assertRegisteredAgentCommand(command);
    const run = this.#addRun({ ownerRunId, command, target: command.target });
    try {
      if (registeredAgent) {
        const { appId, spec } = registeredAgent;
        this.toolScopes.register({ ownerRunId, appId, spec }, command.session);
      }
      run.submission = this.#submit(run, command);
      const submitted = await run.submission;
      if (!run.turn) this.#joinRunningTurn(run);
      void this.#followOutcome(run, submitted.outcome);
    } catch (error) {
      this.#forget(run);
      throw error;
    }
  }

  /** Reports on a turn that the user has started, and on each message that joins it. The id of the turn names the run. */
  follow(
    turn: RunningTurn,
    { messageId, input }: { messageId: string; input: readonly AgentInputItem[] },
  ): void {
    const { chatId, subChatId, hostTurnId: ownerRunId } = turn;
    let run = this.#runs.get(ownerRunId);
    if (!run) {
      run = this.#addRun({ ownerRunId, target: { chatId, subChatId } });
      run.isFollowedFromStart = true;
      this.#begin(run, turn);
    }
    run.input.push(...input);
    this.#append(run, 'run.input_submitted', { messageId, input: run.input });
  }

  /** Returns the run's events that are not acknowledged, oldest first. It may be called before the start. */
  reliableEvents(reader: {
    ownerRunId: string;
    signal?: AbortSignal;
  }): AsyncGenerator<ReliableRunEvent, void> {
    return this.#outbox.read(reader);
  }

  /** Drops an event that the response has stored. With the terminal event, the run is forgotten. */
  acknowledge(sourceEventId: string): void {
    const event = this.#outbox.acknowledge(sourceEventId);
    if (!event || !isTerminalRunEvent(event)) return;
    this.#activationFailures.delete(event.ownerRunId);
    const run = this.#runs.get(event.ownerRunId);
    if (run) this.#forget(run);
  }

  previewEvents(reader: {
    ownerRunId: string;
    signal?: AbortSignal;
  }): AsyncGenerator<PreviewRunEvent, void> {
    return this.#previews.iterate(reader);
  }

  async requestCancel({
    ownerRunId,
  }: {
    ownerRunId: string;
    clientRequestId: string;
  }): Promise<Acknowledgement<CancelDisposition>> {
    const run = this.#runs.get(ownerRunId);
    if (!run) return { disposition: 'not_found' };
    const { terminalBarrier, cancelBarrier } = run;
    if (terminalBarrier) {
      return { disposition: 'run_terminal', barrierSourceEventId: terminalBarrier };
    }
    if (cancelBarrier) {
      return { disposition: 'already_accepted', barrierSourceEventId: cancelBarrier };
    }
    const barrierSourceEventId = this.#append(run, 'run.cancel_requested', {});
    run.cancelBarrier = barrierSourceEventId;
    run.steers.close();
    void this.#stopRunning(run);
    return { disposition: 'accepted', barrierSourceEventId };
  }

  /** Answers a question of the agent. Permissions are left to the user. */
  async respondToInteraction({
    ownerRunId,
    ...answer
  }: InteractionAnswer & { ownerRunId: string }): Promise<Acknowledgement<AnswerDisposition>> {
    const run = this.#runs.get(ownerRunId);
    if (!run) return { disposition: 'not_found' };
    const { terminalBarrier: barrierSourceEventId, identityScope } = run;
    if (barrierSourceEventId) return { disposition: 'run_terminal', barrierSourceEventId };
    return runWithChatIdentityScope(identityScope, () => run.interactions.answer(answer));
  }

  /** Sends a message into the running turn. Resolves as `RunSteers.request` does. */
  async requestSteer({
    ownerRunId,
    clientRequestId,
    text,
  }: {
    ownerRunId: string;
    clientRequestId: string;
    text: string;
  }): ReturnType<RunSteers['request']> {
    const run = this.#runs.get(ownerRunId);
    return run ? run.steers.request(clientRequestId, text) : { disposition: 'not_running' };
  }

  /** Reports a server whose tools the agent does not have in this run. */
  reportConnectorFailure(ownerRunId: string, failure: AgentConnectorFailure): void {
    const run = this.#runs.get(ownerRunId);
    if (run && !run.terminalBarrier) this.#append(run, 'run.connector.failed', failure);
  }

  /** Reports the failure of a run that could not start. Repeating it reports nothing again. */
  recordActivationFailure(
    ownerRunId: string,
    message: string,
  ): { disposition: 'failed'; sourceEventId: string } {
    let sourceEventId = this.#activationFailures.get(ownerRunId);
    if (sourceEventId === undefined) {
      const payload = { completedAt: now(), error: { code: 'INTERNAL_ERROR', message } as const };
      ({ sourceEventId } = this.#outbox.append(ownerRunId, 'run.failed', payload));
      this.#activationFailures.set(ownerRunId, sourceEventId);
    }
    return { disposition: 'failed', sourceEventId };
  }

  /**
   * Returns undefined if nothing will be reported about the run. After a restart, a run reports how it ended, as far as
   * the conversation tells.
   */
  inspectRun(
    ownerRunId: string,
  ): { isEnded: boolean; registeredAgent?: RegisteredAgentProfile } | undefined {
    const run = this.#runs.get(ownerRunId) ?? this.#recover(ownerRunId);
    if (!run) return undefined;
    const registeredAgent = run.command?.registeredAgent;
    const isEnded = run.terminalBarrier !== undefined;
    return { isEnded, ...(registeredAgent && { registeredAgent }) };
  }

  dispose(): void {
    disposeAll(this.#subscriptions);
  }

  #addRun(identity: Pick<Run, 'ownerRunId' | 'command' | 'target'>): Run {
    const { ownerRunId, command } = identity;
    const identityScope = captureLocalIdentityScope(getChatIdentityScope());
    const append = <Type extends RunEventType>(
      type: Type,
      payload: ReliableRunEvent<Type>['payload'],
    ): string => this.#append(run, type, payload);
    const preview = (type: PreviewRunEvent['type'], payload: PreviewRunEvent['payload']): void =>
      this.#previews.publish({ delivery: 'preview', ownerRunId, type, payload });
    const { approvals } = this.#deps;
    const run: Run = {
      ...identity,
      identityScope,
      output: new RunOutput({ append, preview }),
      interactions: new RunInteractions({
        append,
        respond: (response, surface) => approvals.respond(response, surface),
      }),
      steers: new RunSteers({
        assertActive: () => command?.executionLease?.assertActive(),
        isRunning: () => this.#isAnswering(run),
        submit: (userMessageId, prompt) => this.#submitSteer(run, userMessageId, prompt),
      }),
      input: [...(command?.input ?? [])],
      isFollowedFromStart: false,
    };
    this.#runs.set(ownerRunId, run);
    return run;
  }

  async #submit(run: Run, command: OwnerCommand): Promise<SubmittedTurn> {
    const { chats, getUploadsDirectory } = this.#deps;
    const { ownerRunId, target, executionLease, session, executionScope } = command;
    const { chatId, subChatId } = target;
    const message = await toTurnMessage(command, () => getUploadsDirectory(chatId));
    executionLease?.assertActive();
    return runWithChatIdentityScope(run.identityScope, () =>
      chats.submitter.submit({
        chatId,
        subChatId,
        source: 'nkapp',
        userMessageId: ownerRunId,
        ownerRunId,
        callerContext: { appId: executionScope.appId, appSessionId: session.sessionId },
        ...message,
      }),
    );
  }

  /** A turn names its run from the start, before its message is known. */
  #followTurn(subChatId: string): void {
    const turn = this.#deps.chats.sessions.getRunningTurn(subChatId);
    const run = turn?.ownerRunId === undefined ? undefined : this.#runs.get(turn.ownerRunId);
    if (!turn || !run || run.turn || run.terminalBarrier) return;
    run.isFollowedFromStart = true;
    this.#begin(run, turn);
  }

  /** After a restart, the queue may have started the run before the application asks for it again. */
  #joinRunningTurn(run: Run): void {
    const turn = this.#deps.chats.sessions.getRunningTurn(run.target.subChatId);
    if (turn?.inputIds.has(run.ownerRunId)) this.#begin(run, turn);
  }

  #begin(run: Run, turn: RunningTurn): void {
    run.turn = turn;
    this.#runsByTurn.set(turn.hostTurnId, run);
    this.#append(run, 'run.started', { startedAt: turn.startedAt.toISOString() });
  }

  #noteMessage(run: Run | undefined, messageId: string): void {
    const steered = run?.steers.noteRead(messageId);
    if (!run || (steered === undefined && messageId !== run.ownerRunId)) return;
    if (steered !== undefined) run.input.push(textInput(steered));
    this.#append(run, 'run.input_submitted', { messageId, input: run.input });
  }

  async #followOutcome(run: Run, outcome: TurnOutcome | Promise<TurnOutcome>): Promise<void> {
    const ended = await outcome;
    try {
      await runWithChatIdentityScope(run.identityScope, () => this.#settle(run, ended));
    } catch (error) {
      // Usually the user has signed out, so that the conversation cannot be read.
      const log = conversationLogger(this.#deps.log, run.target.subChatId);
      log.warn("Failed to settle an application's run", { error: errorMessage(error) });
      run.isFollowedFromStart = true;
      this.#finish(run, 'run.incomplete', { completedAt: now(), reason: 'runtime_restart' });
    }
  }

  async #settle(run: Run, outcome: TurnOutcome): Promise<void> {
    const completedAt = now();
    const wasInterrupted = run.turn?.finalStatus === 'interrupted';
    switch (outcome.type) {
      case 'turn.completed': {
        const { forkCheckpoint } = outcome;
        this.#finish(run, 'run.completed', {
          completedAt,
          ...(forkCheckpoint && { forkCheckpoint }),
        });
        break;
      }
      case 'turn.failed': {
        if (run.submission) await this.#removeFromQueue(run);
        const { message } = outcome.error;
        this.#finish(run, 'run.failed', {
          completedAt,
          error: { code: 'INTERNAL_ERROR', message },
        });
        break;
      }
      case 'turn.cancelled':
        if (wasInterrupted) {
          this.#finish(run, 'run.incomplete', { completedAt, reason: 'runtime_restart' });
        } else {
          const byUser = run.cancelBarrier === undefined;
          this.#finish(run, 'run.cancelled', { completedAt, byUser });
        }
        break;
      case 'input.discarded':
        this.#finish(run, 'run.cancelled', { completedAt });
        break;
      case 'input.already-handled':
        this.#reportStoredEnd(run, turnInputRepository.getSubmission(run.ownerRunId));
        await this.#removeFromQueue(run);
        break;
      case 'input.deferred':
        // The input waits in the conversation until the next start.
        break;
    }
  }

  /** Finds the run by its message. One that still waits or runs is reported on once it is started again. */
  #recover(ownerRunId: string): Run | undefined {
    const submission = turnInputRepository.getSubmission(ownerRunId);
    if (!submission || submission.state === 'queued') return undefined;
    const { chatId, subChatId } = submission;
    const turn = this.#deps.chats.sessions.getRunningTurn(subChatId);
    if (turn?.inputIds.has(ownerRunId)) return undefined;
    const run = this.#addRun({ ownerRunId, target: { chatId, subChatId } });
    this.#reportStoredEnd(run, submission);
    void this.#removeFromQueue(run);
    return run;
  }

  /** An input that failed to start waits for the user, who could otherwise run it for a response that has ended. */
  async #removeFromQueue({ ownerRunId, target }: Run): Promise<void> {
    const { chats, log } = this.#deps;
    const { subChatId } = target;
    try {
      // This settles what a crash has left behind, which could not be removed before.
      chats.queue.getQueueState(subChatId);
      await chats.queue.removeQueuedMessage(subChatId, ownerRunId);
    } catch (error) {
      const reason = { error: errorMessage(error) };
      conversationLogger(log, subChatId).warn("Failed to remove an ended run's message", reason);
    }
  }

  #reportStoredEnd(run: Run, submission: TurnInputSubmission | null): void {
    const completedAt = now();
    const { status, error } = readStoredAnswer(run.target.subChatId, run.ownerRunId);
    if (status === 'completed') this.#finish(run, 'run.completed', { completedAt });
    else if (status === 'cancelled' || submission?.state === 'removed') {
      this.#finish(run, 'run.cancelled', { completedAt });
    } else if (status === 'failed') {
      const message = error ?? 'The turn failed';
      this.#finish(run, 'run.failed', { completedAt, error: { code: 'INTERNAL_ERROR', message } });
    } else this.#finish(run, 'run.incomplete', { completedAt, reason: 'runtime_restart' });
  }

  async #stopRunning(run: Run): Promise<void> {
    // A submission that fails is reported by the start.
    const submitted = await run.submission?.catch(() => undefined);
    try {
      await runWithChatIdentityScope(run.identityScope, () => submitted?.cancel());
    } catch (error) {
      run.isFollowedFromStart = true;
      const message = errorMessage(error);
      const failure = { code: 'RUNTIME_UNAVAILABLE', message } as const;
      this.#finish(run, 'run.failed', { completedAt: now(), error: failure });
    }
  }

  #isAnswering({ turn, target }: Run): boolean {
    const { sessions } = this.#deps.chats;
    return turn !== undefined && sessions.getRunningTurn(target.subChatId) === turn;
  }

  #submitSteer(
    { target, identityScope }: Run,
    userMessageId: string,
    prompt: string,
  ): Promise<SubmittedTurn> {
    const { chatId, subChatId } = target;
    return runWithChatIdentityScope(identityScope, () =>
      this.#deps.chats.submitter.submit({
        chatId,
        subChatId,
        source: 'nkapp',
        userMessageId,
        prompt,
        userMessageParts: [{ type: 'text', text: prompt, literal: true }],
        whenBusy: 'join',
      }),
    );
  }

  #finish<Type extends RunEventType>(
    run: Run,
    type: Type,
    payload: ReliableRunEvent<Type>['payload'],
  ): void {
    if (run.terminalBarrier) return;
    const { ownerRunId, target, turn, identityScope } = run;
    run.interactions.update([]);
    if (!run.isFollowedFromStart) {
      const readOutput = () => readStoredAnswer(target.subChatId, ownerRunId).output;
      run.output.replace(runWithChatIdentityScope(identityScope, readOutput));
    }
    run.output.report();
    run.terminalBarrier = this.#append(run, type, payload);
    run.steers.close();
    this.toolScopes.release(ownerRunId);
    if (turn) this.#runsByTurn.delete(turn.hostTurnId);
    this.#previews.clear(ownerRunId);
  }

  #forget(run: Run): void {
    this.#runs.delete(run.ownerRunId);
    if (run.turn) this.#runsByTurn.delete(run.turn.hostTurnId);
    this.toolScopes.release(run.ownerRunId);
    this.#previews.clear(run.ownerRunId);
  }

  #append<Type extends RunEventType>(
    run: Run,
    type: Type,
    payload: ReliableRunEvent<Type>['payload'],
  ): string {
    return this.#outbox.append(run.ownerRunId, type, payload).sourceEventId;
  }
}

function isTurnEnd(event: AgentTurnEvent): event is TerminalAgentTurnEvent {
  return ['turn.completed', 'turn.failed', 'turn.cancelled'].includes(event.type);
}

function now(): string {
  return new Date().toISOString();
}
