import { randomUUID } from 'node:crypto';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { TurnError } from '#shared/chat-session/agent-turn-events.ts';
import { DEFAULT_TURN_POLICY, type TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import type { StreamingSnapshot } from '#shared/chat-session/window-events.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { TaskStatus } from '#shared/messages/message.ts';
import type { SessionEvent, SessionEventOf } from '#shared/messages/session-events.ts';
import type { ModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';
import type { EngineSteering } from './turn-engine.ts';
import { TurnBrowserTabs } from './turn-browser-tabs.ts';
import type { TaskMetricsUsage } from './turn-metrics.ts';

export type FinalTaskStatus = Exclude<TaskStatus, 'running'>;

/** The reason why a turn was stopped early. */
export interface TurnStop {
  taskStatus: Exclude<FinalTaskStatus, 'completed'>;
  /** Shown to the user in the answer. */
  error?: string;
  /** True if the user has stopped the turn. */
  isByUser?: boolean;
}

export type UserDecision = SessionEventOf<'permission-result' | 'ask-user-question-result'>;

export interface RunningTurnInput {
  chatId: string;
  subChatId: string;
  identityScope: LocalIdentityScope;
  /** In "plan" mode the agent describes what it would do and changes nothing. */
  mode?: 'agent' | 'plan';
  source?: TurnInputSource;
  policy?: TurnPolicy;
  callerContext?: TurnInputParams['callerContext'];
  /** The application run that owns the turn. */
  ownerRunId?: string;
  /** The model route, if the turn continues the work of an earlier one. */
  route?: ModelExecutionRouteV2;
}

/** The one running turn of a conversation, from the claim of its input until all its work has stopped. */
export class RunningTurn {
  readonly chatId: string;
  readonly subChatId: string;
  readonly identityScope: LocalIdentityScope;
  readonly mode: 'agent' | 'plan';
  readonly source: TurnInputSource;
  readonly callerContext: RunningTurnInput['callerContext'];
  readonly ownerRunId: string | undefined;
  readonly startedAt = new Date();
  /** Identifies the turn everywhere outside the engine. */
  readonly hostTurnId: string = randomUUID();
  /** The inputs that the turn answers: the one that started it and those steered into it. */
  readonly inputIds = new Set<string>();
  readonly browserTabs = new TurnBrowserTabs();
  /** The executor sets this once, before it opens the engine. */
  policy: TurnPolicy;
  /** Changes each time a steered message starts a new assistant message. */
  assistantMessageId: string = randomUUID();
  engineSessionId: string | undefined;
  /** The model route. It is set before the engine opens. */
  route: ModelExecutionRouteV2 | undefined;
  /** The last time that a request to the model was sent again. */
  lastRetry: { nextAttempt: number; maxAttempts: number } | undefined;
  /** The tokens that the engine has counted. */
  usage: TaskMetricsUsage | undefined;
  /** The first error of the turn. */
  failure: TurnError | undefined;
  /** The status that was stored with the answer. A later stop does not change it. */
  storedStatus: FinalTaskStatus | undefined;
  /** Resolves when all work of the turn has stopped. It never rejects. */
  completion: Promise<void> = Promise.resolve();
  /** Returns the answer so far. It is set only while the answer is streaming. */
  readAnswer: (() => Omit<StreamingSnapshot, 'pendingInteractions'>) | undefined;
  /** Records the user's decision about a tool call in the answer. It is set only while the engine runs. */
  onDecision: ((decision: UserDecision) => void) | undefined;
  /** Adds an event to the answer. It is set only while the engine runs. */
  emit: ((event: SessionEvent) => void) | undefined;
  /** Shows an event below the answer, without storing it. It is set only while the engine runs. */
  notify: ((event: SessionEvent) => void) | undefined;
  #steering: EngineSteering | undefined;
  #resolveSteerReady = (): void => {};
  /** Resolves when the engine accepts steering. It stays pending if the turn ends before that. */
  readonly whenSteerReady = new Promise<void>((resolve) => {
    this.#resolveSteerReady = resolve;
  });
  readonly #abortController = new AbortController();

  constructor(input: RunningTurnInput) {
    this.chatId = input.chatId;
    this.subChatId = input.subChatId;
    this.identityScope = input.identityScope;
    this.mode = input.mode ?? 'agent';
    this.source = input.source ?? 'desktop';
    this.policy = input.policy ?? DEFAULT_TURN_POLICY;
    this.callerContext = input.callerContext;
    this.ownerRunId = input.ownerRunId;
    this.route = input.route;
  }

  /** True if the turn was not started from a window. */
  get detached(): boolean {
    return this.source !== 'desktop';
  }

  get steering(): EngineSteering | undefined {
    return this.#steering;
  }

  get steerReady(): boolean {
    return this.#steering !== undefined;
  }

  markSteerReady(steering: EngineSteering): void {
    this.#steering = steering;
    this.#resolveSteerReady();
  }

  get signal(): AbortSignal {
    return this.#abortController.signal;
  }

  get stopped(): TurnStop | undefined {
    return this.signal.aborted ? (this.signal.reason as TurnStop) : undefined;
  }

  /** The status that the turn ends with unless something else happens to it. */
  get finalStatus(): FinalTaskStatus {
    return this.storedStatus ?? this.stopped?.taskStatus ?? (this.failure ? 'failed' : 'completed');
  }

  /** Records in the answer whether the turn waits for the user, which a stopped turn has to say afterwards. */
  noteWaiting(isWaitingForUser: boolean): void {
    if (this.stopped) return;
    this.emit?.({ type: 'message-metadata', messageMetadata: { isWaitingForUser } });
  }

  /** Aborts the turn. Only the first reason counts. */
  stop(reason: TurnStop): void {
    this.#abortController.abort(reason);
  }
}

/** Returns what a turn passes on to the turns that its background work starts later. */
export function originOf(turn: RunningTurn): RunningTurnInput {
  const { chatId, subChatId, identityScope, mode, source, policy, callerContext, route } = turn;
  return { chatId, subChatId, identityScope, mode, source, policy, callerContext, route };
}
