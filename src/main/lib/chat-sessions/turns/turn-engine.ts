import type {
  CloseReason,
  CloseStatus,
} from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import type { RequestedWork } from '#main/lib/agent-engines/main-session/detached-tasks.ts';
import type { SteeringOutcome } from '#main/lib/agent-engines/main-session/steering-commands.ts';
import type { SessionRoute } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import type { ContextUsageSnapshot } from '#main/lib/data/chats/context-usage.ts';
import type { PreparedPlugins } from '#main/lib/extensions/plugin-runtime/plugin-runtime.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { StreamRetry } from '#shared/chat-session/window-events.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { PluginCommandBinding } from '#shared/messages/plugin-references.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import type { LaunchKind } from '../environment/turn-prepare.ts';
import type { RunningTurn, RunningTurnInput } from './running-turn.ts';
import type { TaskMetricsUsage } from './turn-metrics.ts';

/** Runs the turns of one harness. The executor knows engines only through this interface. */
export interface TurnEngine {
  /** Returns a session for the turn. An open session may be reused only under the same `turn.policy`. */
  open(request: EngineSessionRequest): Promise<EngineSession>;
  /** Opens directories to the conversation's session, even during a turn. Returns false if it has none. */
  addDirectories?(subChatId: string, directories: readonly string[]): Promise<boolean>;
  /** Closes the conversation's session. "timed-out" means that it may still be running. */
  release(subChatId: string, reason: CloseReason): Promise<CloseStatus>;
  /** Closes the sessions whose work `isEnded` selects, and ends their background commands. */
  releaseFor?(isEnded: (work: RequestedWork) => boolean): Promise<void>;
  /** Closes every session, except those of the given identity. */
  releaseAll(reason: 'shutdown' | 'identity-switch', except?: LocalIdentityScope): Promise<void>;
}

export interface EngineSessionRequest {
  turn: RunningTurn;
  route: SessionRoute;
  /** The session to resume. Null starts a new one. */
  sessionId: string | null;
  cwd: string;
  directories: string[];
  /** The skills and plugins of this turn. A session that has others must load these first. */
  plugins?: PreparedPlugins;
  /** The plugin command that the user has chosen for this message. */
  commandBinding?: PluginCommandBinding;
  /** Returns the conversation so far, for a session that has no transcript of it. */
  buildHistory: (sessionId?: string) => string;
  /** Returns the part of the conversation that the transcript of `sessionId` lacks. It is usually empty. */
  buildMissingHistory: () => Promise<string>;
  /** Called when the agent later starts a turn by itself. */
  onPassiveTurn: (passive: PassiveTurn) => void;
}

export interface EngineSession {
  readonly sessionId: string;
  readonly launchKind?: LaunchKind;
  submit(message: SdkUserMessage, listener: EngineTurnListener): EngineTurn;
  /** Forgets the message and everything after it. Without this, a replayed message is sent again. */
  rewind?(userMessageId: string): Promise<void>;
}

export interface EngineTurnListener {
  hostTurnId: string;
  /** Called before a failed request is retried. */
  onRetry: (retry: Omit<StreamRetry, 'chatId' | 'subChatId' | 'turnId'>) => void;
  /** Called when the prompt is sent again to a new runtime with a reduced context. */
  onContextRetry?: () => void;
}

export type EngineOutput =
  | { type: 'events'; events: readonly SessionEvent[] }
  /** A steered message has reached the agent. The output that follows answers it too. */
  | { type: 'steer-boundary'; messageId: string }
  | { type: 'usage'; usage: TaskMetricsUsage };

export interface EngineTurn {
  /** Ends after a "finish" event, or throws if the engine fails. */
  readonly output: AsyncIterable<EngineOutput>;
  /** Absent if the engine cannot take messages during a turn. They then wait for their own turn. */
  readonly steering?: EngineSteering;
  /** Stops the turn and ends its output. Returns false if some of its work may still be running. */
  stop(): Promise<boolean>;
  /** Called once, when the output is no longer read. */
  close?(): void;
  readonly contextUsage?: ContextUsageSource;
}

export interface ContextUsageSource {
  /** Identifies the conversation's open runtime. Returns undefined if there is none. */
  getRuntimeScope(): ContextUsageSnapshot['runtimeScope'];
  read(): Promise<ContextUsageSnapshot | null>;
}

export interface EngineSteering {
  readonly session: { sessionId: string; cwd: string };
  getSkillNames(): readonly string[];
  getPluginNames(): readonly string[];
  addDirectories(directories: readonly string[]): Promise<unknown>;
  /** Returns false if the turn no longer accepts messages. */
  send(message: SdkUserMessage, outcome: SteeringOutcome): boolean;
}

/** Output that the agent produced by itself, for example after a background command finished. */
export interface PassiveTurn {
  /** The source, caller and policy of the turn that started the background work. */
  origin: RunningTurnInput;
  /** Returns false once another turn has taken the output. */
  isPending(): boolean;
  take(listener: EngineTurnListener): EngineTurn | undefined;
}

/** The engines that can run turns, by the harness that a model route names. */
export class TurnEngines {
  readonly #byHarness = new Map<ModelExecutionHarness, TurnEngine>();

  register(harness: ModelExecutionHarness, engine: TurnEngine): Dispose {
    if (this.#byHarness.has(harness)) throw new Error(`Harness "${harness}" already has an engine`);
    this.#byHarness.set(harness, engine);
    return () => {
      if (this.#byHarness.get(harness) === engine) this.#byHarness.delete(harness);
    };
  }

  /** Throws `ENGINE_UNAVAILABLE` rather than running the route on a different engine. */
  forHarness(harness: ModelExecutionHarness): TurnEngine {
    const engine = this.#byHarness.get(harness);
    if (!engine) throw new CodedError('ENGINE_UNAVAILABLE', { details: { reason: harness } });
    return engine;
  }

  /** Returns true if the directories have reached an open session of the conversation. */
  async addDirectories(subChatId: string, directories: readonly string[]): Promise<boolean> {
    const added = await Promise.all(
      this.#all.map(async (engine) => engine.addDirectories?.(subChatId, directories)),
    );
    return added.includes(true);
  }

  async release(subChatId: string, reason: CloseReason): Promise<CloseStatus> {
    const statuses = await Promise.all(
      this.#all.map((engine) => engine.release(subChatId, reason)),
    );
    return statuses.includes('timed-out') ? 'timed-out' : 'closed';
  }

  async releaseFor(isEnded: (work: RequestedWork) => boolean): Promise<void> {
    await Promise.all(this.#all.map(async (engine) => engine.releaseFor?.(isEnded)));
  }

  async releaseAll(...request: Parameters<TurnEngine['releaseAll']>): Promise<void> {
    await Promise.all(this.#all.map((engine) => engine.releaseAll(...request)));
  }

  get #all(): TurnEngine[] {
    return [...new Set(this.#byHarness.values())];
  }
}
