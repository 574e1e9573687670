import { randomUUID } from 'node:crypto';
import type {
  CloseReason,
  CloseStatus,
  MainSessionRuntimes,
} from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import type { QueryRuntime } from '#main/lib/agent-engines/main-session/query-runtime.ts';
import type { RuntimeTurn } from '#main/lib/agent-engines/main-session/runtime-turn.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Contributions } from '../contributions.ts';
import type { ApiErrorOptions } from '../sdk-events/api-error-projection.ts';
import type { RunningTurn, RunningTurnInput } from '../turns/running-turn.ts';
import type { AgentOptions, AgentSession } from './agent-options.ts';
import { applyTurnPolicy, loadAgentPlugins, type PluginContributor } from './agent-plugins.ts';
import { BackgroundSourceTurns } from './background-source-turns.ts';
import { createMainSessionTurn, toRuntimeListener } from './main-session-turn.ts';
import type { EngineSession, EngineSessionRequest, EngineTurn, TurnEngine } from './turn-engine.ts';

interface Deps {
  runtimes: MainSessionRuntimes;
  buildAgentOptions: (session: AgentSession) => AgentOptions;
  plugins: Pick<Contributions<PluginContributor>, 'all'>;
  getRunningTurn: (subChatId: string) => RunningTurn | undefined;
  apiErrors: ApiErrorOptions;
  log: CategoryLogger;
}

interface LastUse {
  origin: RunningTurnInput;
  onPassiveTurn: EngineSessionRequest['onPassiveTurn'];
}

/** Runs turns on the in-process agent SDK, with one long-lived runtime per conversation. */
export class MainSessionEngine implements TurnEngine {
  readonly #deps: Deps;
  readonly #lastUses = new WeakMap<QueryRuntime, LastUse>();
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

  release(subChatId: string, reason: CloseReason): Promise<CloseStatus> {
    return this.#deps.runtimes.closeMainSessionQueryRuntime(subChatId, reason);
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
    return runtime;
  }

  async #resumeOrStart(request: EngineSessionRequest): Promise<QueryRuntime> {
    if (request.sessionId) {
      try {
        return await this.#start(request, { sessionId: request.sessionId, resume: true });
      } catch (error) {
        if (!hasErrorCode(error, 'AGENT_SESSION_EXPIRED')) throw error;
      }
    }
    const runtime = await this.#start(request, { sessionId: randomUUID(), resume: false });
    addHistory(runtime, request);
    return runtime;
  }

  async #start(
    { turn, route, cwd, directories }: EngineSessionRequest,
    session: { sessionId: string; resume: boolean },
  ): Promise<QueryRuntime> {
    const { chatId, subChatId, policy, signal } = turn;
    const lifetime = new AbortController();
    const getRunningTurn = () => this.#deps.getRunningTurn(subChatId);
    const closed = lifetime.signal;
    try {
      return await this.#deps.runtimes.startMainSessionQueryRuntime({
        ...session,
        subChatId,
        cwd,
        additionalDirectories: directories,
        model: route,
        agent: this.#buildOptions({ chatId, subChatId, cwd, policy, getRunningTurn, closed }),
        policySignature: canonicalJsonDigest(policy),
        isVmMode: policy.executionEnvironment === 'vm',
        signal,
        onClose: () => lifetime.abort(),
      });
    } catch (error) {
      lifetime.abort();
      throw error;
    }
  }

  #buildOptions(session: AgentSession): AgentOptions {
    const { buildAgentOptions, plugins } = this.#deps;
    const options = buildAgentOptions(session);
    const contributed = plugins.all.map((contribute) => contribute(session));
    const loaders = options.loadPlugins ? [options.loadPlugins, ...contributed] : contributed;
    const log = conversationLogger(this.#deps.log, session.subChatId);
    return applyTurnPolicy(options, session.policy, () => loadAgentPlugins(loaders, log));
  }

  async #rewind(
    runtime: QueryRuntime,
    userMessageId: string,
    request: EngineSessionRequest,
  ): Promise<void> {
    const { runtimes } = this.#deps;
    const { subChatId, sessionId } = runtime;
    try {
      const result = await runtimes.rewindMainSessionUserTurn(subChatId, sessionId, userMessageId);
      // The earlier history travels with a session's first message, which has just been removed.
      if (result?.historyEmpty) addHistory(runtime, request);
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
      onMessage: (message) =>
        this.#backgroundSources.rememberBackgroundSourceTurn(runtime.subChatId, message, origin),
    });
  }
}

function originOf(turn: RunningTurn): RunningTurnInput {
  const { chatId, subChatId, identityScope, mode, source, policy, callerContext } = turn;
  return { chatId, subChatId, identityScope, mode, source, policy, callerContext };
}

function addHistory(runtime: QueryRuntime, { buildHistory }: EngineSessionRequest): void {
  const history = buildHistory();
  if (history) runtime.addReminder(history);
}
