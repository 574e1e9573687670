import { randomUUID } from 'node:crypto';
import type {
  CloseReason,
  CloseStatus,
  MainSessionRuntimes,
} from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import type { RequestedWork } from '#main/lib/agent-engines/main-session/detached-tasks.ts';
import type { QueryRuntime } from '#main/lib/agent-engines/main-session/query-runtime.ts';
import type { RuntimeTurn } from '#main/lib/agent-engines/main-session/runtime-turn.ts';
import { readVmPaths } from '#main/lib/host-tools/vm/task-folders.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { AgentLoopDebugObserver } from '../debug-recorder/observer.ts';
import { buildLazyToolReminder } from '../prompt/lazy-tool-list.ts';
import { rewindHotSessionWhenReady } from '../replay/hot-rewind.ts';
import type { ApiErrorOptions } from '../sdk-events/api-error-projection.ts';
import { originOf, type RunningTurn, type RunningTurnInput } from '../turns/running-turn.ts';
import { type AgentOptionsDeps, resolveAgentOptions } from './agent-plugins.ts';
import { BackgroundSourceTurns } from './background-source-turns.ts';
import type { AgentWorkspaces } from './engine-sessions.ts';
import { createMainSessionTurn, toRuntimeListener } from './main-session-turn.ts';
import type {
  EngineSession,
  EngineSessionRequest,
  EngineTurn,
  TurnEngine,
} from '../turns/turn-engine.ts';

const rewindTimeoutMs = 5000;

interface Deps extends AgentOptionsDeps {
  runtimes: MainSessionRuntimes;
  workspaces: Pick<AgentWorkspaces, 'getChatUploadsDirectoryById'>;
  getRunningTurn: (subChatId: string) => RunningTurn | undefined;
  /** Returns the services whose tools load on demand in the conversation. */
  getDeferredServices?: (subChatId: string) => readonly string[];
  apiErrors: ApiErrorOptions;
  debug: Pick<AgentLoopDebugObserver, 'observeSdkMessage'>;
}

interface LastUse {
  origin: RunningTurnInput;
  onPassiveTurn: EngineSessionRequest['onPassiveTurn'];
}

/** Runs turns on the in-process agent SDK, with one long-lived runtime per conversation. */
export class MainSessionEngine implements TurnEngine {
  readonly #deps: Deps;
  readonly #lastUses = new WeakMap<QueryRuntime, LastUse>();
  /** The signatures of the skills and plugins that the runtimes have loaded. */
  readonly #loadedPlugins = new WeakMap<QueryRuntime, string | undefined>();
  readonly #backgroundSources = new BackgroundSourceTurns<RunningTurnInput>();

  constructor(deps: Deps) {
    this.#deps = deps;
    deps.runtimes.setMainSessionPassiveTurnHandler((runtime) => this.#announcePassiveTurn(runtime));
  }

  async open(request: EngineSessionRequest): Promise<EngineSession> {
    const reused = await this.#reuse(request);
    const runtime = reused ?? (await this.#resumeOrStart(request));
    const isResumed = runtime.sessionId === request.sessionId;
    const origin = originOf(request.turn);
    this.#lastUses.set(runtime, { origin, onPassiveTurn: request.onPassiveTurn });
    return {
      sessionId: runtime.sessionId,
      launchKind: reused ? 'reuse' : isResumed ? 'resume' : 'create',
      submit: (message, listener) => {
        const turn = runtime.submitTurn({ ...toRuntimeListener(listener), message });
        return this.#wrap(runtime, turn, origin);
      },
      rewind: (userMessageId) => this.#rewind(runtime, userMessageId, request),
    };
  }

  async addDirectories(subChatId: string, directories: readonly string[]): Promise<boolean> {
    return (await this.#deps.runtimes.addMainSessionDirectories(subChatId, directories)) !== null;
  }

  release(subChatId: string, reason: CloseReason): Promise<CloseStatus> {
    return this.#deps.runtimes.closeMainSessionQueryRuntime(subChatId, reason);
  }

  releaseFor(isEnded: (work: RequestedWork) => boolean): Promise<void> {
    return this.#deps.runtimes.closeMainSessionsFor(isEnded);
  }

  releaseAll(reason: 'shutdown' | 'identity-switch', except?: LocalIdentityScope): Promise<void> {
    const { runtimes } = this.#deps;
    if (except) return runtimes.closeMainSessionsOfOthers(except);
    return runtimes.closeMainSessionRuntimeSet(reason);
  }

  async #reuse(request: EngineSessionRequest): Promise<QueryRuntime | undefined> {
    const { runtimes } = this.#deps;
    const { turn, sessionId } = request;
    if (!sessionId) return undefined;
    const { subChatId } = turn;
    const signature = canonicalJsonDigest(turn.policy);
    const runtime = runtimes.getReusableMainSessionQueryRuntime(subChatId, sessionId, signature);
    if (runtime?.cwd !== request.cwd) return undefined;
    runtimes.setMainSessionSelectedModel(subChatId, request.route);
    await runtimes.addMainSessionDirectories(subChatId, request.directories);
    await this.#loadPlugins(runtime, request);
    return runtime;
  }

  /** Reloads the agent's skills and plugins if they have changed since it loaded them. */
  async #loadPlugins(runtime: QueryRuntime, { plugins }: EngineSessionRequest): Promise<void> {
    const isLoaded = this.#loadedPlugins.get(runtime) === plugins?.signature;
    // The agent's own run goes on with the tools that it began with.
    if (isLoaded || runtime.hasRunningTurn) return;
    await runtime.reloadPlugins();
    this.#loadedPlugins.set(runtime, plugins?.signature);
  }

  async #resumeOrStart(request: EngineSessionRequest): Promise<QueryRuntime> {
    if (request.sessionId) {
      try {
        const [runtime, missing] = await Promise.all([
          this.#start(request, { sessionId: request.sessionId, resume: true }),
          request.buildMissingHistory(),
        ]);
        if (missing) runtime.addReminder(missing);
        return runtime;
      } catch (error) {
        if (!hasErrorCode(error, 'AGENT_SESSION_EXPIRED')) throw error;
      }
    }
    const runtime = await this.#start(request, { sessionId: randomUUID(), resume: false });
    addHistory(runtime, request);
    return runtime;
  }

  async #start(
    { turn, route, cwd, directories, plugins }: EngineSessionRequest,
    session: { sessionId: string; resume: boolean },
  ): Promise<QueryRuntime> {
    const { chatId, subChatId, policy, signal } = turn;
    const lifetime = new AbortController();
    let runtime: QueryRuntime | undefined;
    const getRunningTurn = (): RunningTurn | undefined => {
      const running = this.#deps.getRunningTurn(subChatId);
      // A run that outlives its interrupt must not act with the rights of the next turn.
      const isOurs =
        !runtime || !running || runtime.toolCallIdentity.isActingFor(running.hostTurnId);
      return isOurs ? running : undefined;
    };
    const closed = lifetime.signal;
    try {
      runtime = await this.#deps.runtimes.startMainSessionQueryRuntime({
        ...session,
        subChatId,
        cwd,
        additionalDirectories: directories,
        model: route,
        agent: resolveAgentOptions(
          { chatId, subChatId, cwd, policy, getRunningTurn, closed },
          this.#deps,
        ),
        requester: policy.requester,
        policySignature: canonicalJsonDigest(policy),
        ...(policy.executionEnvironment === 'vm' && {
          readVmPaths: () => readVmPaths(chatId, cwd, this.#deps.workspaces),
        }),
        buildToolListReminder: () =>
          buildLazyToolReminder(this.#deps.getDeferredServices?.(subChatId) ?? []),
        signal,
        onClose: () => lifetime.abort(),
      });
      this.#loadedPlugins.set(runtime, plugins?.signature);
      return runtime;
    } catch (error) {
      lifetime.abort();
      throw error;
    }
  }

  async #rewind(
    runtime: QueryRuntime,
    userMessageId: string,
    request: EngineSessionRequest,
  ): Promise<void> {
    const rewind = {
      runtime,
      engineUserId: userMessageId,
      check: () => request.turn.signal.throwIfAborted(),
      deadline: Date.now() + rewindTimeoutMs,
    };
    try {
      const result = await rewindHotSessionWhenReady(rewind, this.#deps.runtimes);
      // Earlier history may have travelled with the message that has just been removed.
      const history = result?.historyEmpty
        ? request.buildHistory()
        : await request.buildMissingHistory();
      if (history) runtime.addReminder(history);
    } catch (error) {
      // The message never reached the agent, so there is nothing to remove.
      if (!hasErrorCode(error, 'TURN_REPLAY_UNAVAILABLE')) throw error;
    }
  }

  #announcePassiveTurn(runtime: QueryRuntime): void {
    const lastUse = this.#lastUses.get(runtime);
    if (!lastUse) return;
    const source = this.#backgroundSources.find(runtime.subChatId, runtime.lastFinishedTaskId);
    const origin = source ?? lastUse.origin;
    lastUse.onPassiveTurn({
      origin,
      isPending: () => runtime.hasPassiveOutput,
      take: (listener) => {
        const turn = runtime.takePassiveTurn(toRuntimeListener(listener));
        return turn && this.#wrap(runtime, turn, origin);
      },
    });
  }

  #wrap(runtime: QueryRuntime, turn: RuntimeTurn, origin: RunningTurnInput): EngineTurn {
    return createMainSessionTurn(runtime, turn, {
      runtimes: this.#deps.runtimes,
      apiErrors: this.#deps.apiErrors,
      onMessage: (message) => {
        this.#deps.debug.observeSdkMessage(runtime.subChatId, message);
        this.#backgroundSources.rememberBackgroundSourceTurn(runtime.subChatId, message, origin);
      },
    });
  }
}

function addHistory(runtime: QueryRuntime, { buildHistory }: EngineSessionRequest): void {
  const history = buildHistory(runtime.sessionId);
  if (history) runtime.addReminder(history);
}
