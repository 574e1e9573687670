import { randomUUID } from 'node:crypto';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { readTurnInput } from '#main/lib/data/turn-inputs/turn-input-rows.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { PendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import type { ReplayableEventType } from '#shared/apps/agents/response-events.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import type { AppAgentDatabaseManager } from '../../database/database-manager.ts';
import type { PreviewRunEvent, ReliableRunEvent, RunEventType } from '../../owner/agent-run.ts';
import { RunInteractions } from '../../owner/run-interactions.ts';
import { readStoredAnswer, RunOutput } from '../../owner/run-output.ts';
import {
  type AgentResponse,
  type AgentResponseStatus,
  isTerminalStatus,
} from '../../response-model.ts';
import type { NativeDeskSessionRepository, TaskSessionRecord } from './task-sessions.ts';
import { NativeDeskTurnRepository } from './task-turn-store.ts';
import type { TaskTurn } from './turn-rows.ts';

export interface RecorderDeps {
  readonly databases: Pick<AppAgentDatabaseManager, 'forApp'>;
  readonly sessions: Pick<NativeDeskSessionRepository, 'findBySubChat'>;
  readonly chats: Pick<ChatSessions, 'sessions' | 'queue'>;
  readonly turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
  readonly interactions: Pick<DefaultRuntimeInteractionCoordinator, 'onChanged'>;
  readonly approvals: Pick<PendingApprovals, 'respond'>;
  /** Called when the agent begins or ends an answer in a session. */
  readonly onAnswerChanged?: (sessionId: string) => void;
}

/** A turn that is recorded while it runs. */
interface RecordedTurn {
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

type ReportRunEvent = <Type extends RunEventType>(
  type: Type,
  payload: ReliableRunEvent<Type>['payload'],
) => string;

/** The texts are read from the conversation once the turn has ended. */
const recordedEvents: Partial<Record<RunEventType, ReplayableEventType>> = {
  'run.tool_call.started': 'response.tool_call.started',
  'run.tool_call.completed': 'response.tool_call.completed',
  'run.tool_call.failed': 'response.tool_call.failed',
  'run.interaction.required': 'response.interaction.required',
  'run.interaction.resolved': 'response.interaction.resolved',
};

/** Records what happens in the turns of the tasks that applications have opened, whoever has asked for them. */
export class TurnRecorder {
  /** Tells the turns of this recorder from those that a crash has cut off. */
  readonly epoch = randomUUID();
  readonly #deps: RecorderDeps;
  /** By the ids of their host turns. */
  readonly #running = new Map<string, RecordedTurn>();
  readonly #changes = new Emitter<{ turnId: string; preview?: PreviewRunEvent }>();
  readonly #subscriptions: readonly Dispose[];

  /** Called after each stored event, and with the parts of a text while it is written. */
  readonly onChanged = this.#changes.on;

  constructor(deps: RecorderDeps) {
    this.#deps = deps;
    this.#subscriptions = [
      deps.turnEvents.subscribe((subChatId, event) => {
        const turn = event.type === 'turn.started' && deps.chats.sessions.getRunningTurn(subChatId);
        if (turn) this.follow(turn);
        const recorded = this.#running.get(event.turnId);
        if (!recorded) return;
        runWithChatIdentityScope(recorded.turn.identityScope, () => this.#record(recorded, event));
      }),
      deps.interactions.onChanged(({ subChatId, pendingInteractions }) => {
        const turnId = deps.chats.sessions.getRunningTurn(subChatId)?.hostTurnId ?? '';
        this.#running.get(turnId)?.interactions.update(pendingInteractions);
      }),
      deps.chats.queue.onInputsDiscarded(({ subChatId, items }) => {
        const record = deps.sessions.findBySubChat(subChatId);
        const store = record && this.storeOf(record.creator);
        for (const { id } of items) {
          const turn = store?.get(store.readInput(id)?.turnId ?? '');
          if (turn) this.refresh(store!, turn);
        }
      }),
    ];
  }

  storeOf({ appId }: Pick<AppScope, 'appId'>): NativeDeskTurnRepository {
    return new NativeDeskTurnRepository(this.#deps.databases.forApp(appId));
  }

  /** Returns a turn that runs and is recorded. */
  find(responseId: string): Pick<RecordedTurn, 'turn' | 'interactions'> | undefined {
    return [...this.#running.values()].find(({ turnId }) => turnId === responseId);
  }

  /** Returns the running turns in the tasks of an application. */
  listRunning(appId: string): readonly RunningTurn[] {
    return [...this.#running.values()]
      .filter((recorded) => recorded.appId === appId)
      .map(({ turn }) => turn);
  }

  /** Records a turn from now on, if its conversation belongs to an application. Calling it again does nothing. */
  follow(turn: RunningTurn): void {
    if (this.#running.has(turn.hostTurnId)) return;
    runWithChatIdentityScope(turn.identityScope, () => {
      const record = this.#deps.sessions.findBySubChat(turn.subChatId);
      if (!record) return;
      const store = this.storeOf(record.creator);
      const turnId = this.#prepareExecution(store, record, turn);
      const append: ReportRunEvent = (type, payload) =>
        this.#report(store, turnId, { type, payload } as ReliableRunEvent);
      const preview = (type: PreviewRunEvent['type'], payload: PreviewRunEvent['payload']): void =>
        this.#changes.emit({
          turnId,
          preview: { delivery: 'preview', ownerRunId: turnId, type, payload },
        });
      const { approvals } = this.#deps;
      const recorded: RecordedTurn = {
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
      this.#running.set(turn.hostTurnId, recorded);
      // A turn that has already begun has announced its message before.
      for (const messageId of turn.inputIds) this.#noteMessage(recorded, messageId);
      this.#deps.onAnswerChanged?.(record.session.id);
    });
  }

  /** Ends a turn that a crash has cut off, or whose message is gone. Returns any other turn as it is. */
  refresh(store: NativeDeskTurnRepository, turn: TaskTurn): TaskTurn {
    const { id, status, inputId, runtimeEpoch } = turn;
    if (isTerminalStatus(status)) return turn;
    const isOld = runtimeEpoch !== this.epoch;
    if (status !== 'queued') {
      if (isOld) return this.finish(store, id, { status: 'incomplete' });
      return this.find(id) ? turn : this.#resume(store, turn);
    }
    const row = inputId === null ? undefined : readTurnInput(inputId);
    if (row?.state === 'removed' || row?.state === 'cancelled') {
      return this.finish(store, id, { status: 'cancelled' });
    }
    const hasFailed = row ? row.state === 'start_failed' : isOld;
    if (!hasFailed) return turn;
    const message = row?.errorMessage ?? 'Native input could not start';
    return this.finish(store, id, { status: 'failed', message });
  }

  /** Records that the application has asked for the end of a turn. */
  noteCancelRequest(store: NativeDeskTurnRepository, turnId: string): void {
    store.append(turnId, 'response.cancel_requested', {}, { status: 'cancelling' });
    this.#changes.emit({ turnId });
  }

  finish(store: NativeDeskTurnRepository, turnId: string, ending: Ending): TaskTurn {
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

  /** Stops recording an application's turns, so that its database can be closed. The turns go on. */
  releaseApplication(appId: string): void {
    for (const { hostTurnId } of this.listRunning(appId)) this.#running.delete(hostTurnId);
  }

  dispose(): void {
    disposeAll(this.#subscriptions);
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
      return this.finish(store, id, { status, message: error ?? 'The turn has failed' });
    }
    const hasEnded = status === 'completed' || status === 'cancelled';
    return this.finish(store, id, { status: hasEnded ? status : 'incomplete' });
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
    const runtimeEpoch = this.epoch;
    if (!store.get(id)) {
      const { id: sessionId } = session;
      store.createDeskTurn({ id, sessionId, chatId, subChatId, inputId: null, runtimeEpoch });
    }
    const lifecycle = { startedAt: startedAt.toISOString() };
    store.update(id, { status: 'in_progress', runtimeEpoch, lifecycle });
    return id;
  }

  #noteMessage({ turnId, store, turn }: RecordedTurn, messageId: string): void {
    if (store.get(turnId)?.lifecycle.userMessageIds.includes(messageId)) return;
    const { assistantMessageIds } = store.addUserMessage(turnId, messageId);
    const ids = new Set([...assistantMessageIds, turn.assistantMessageId]);
    store.update(turnId, { assistantMessageIds: [...ids] });
    this.#changes.emit({ turnId });
  }

  #record(recorded: RecordedTurn, event: AgentTurnEvent): void {
    const { turn, output } = recorded;
    switch (event.type) {
      case 'user.message':
        this.#noteMessage(recorded, event.messageId);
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
    const { turnId, store, interactions } = this.#running.get(hostTurnId)!;
    this.#running.delete(hostTurnId);
    interactions.update([]);
    const { assistantMessageIds } = store.get(turnId)!;
    const ids = new Set([...assistantMessageIds, assistantMessageId]);
    store.update(turnId, { assistantMessageIds: [...ids] });
    this.finish(store, turnId, ending);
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
}
