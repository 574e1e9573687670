import type { RequestedWork } from '#main/lib/agent-engines/main-session/detached-tasks.ts';
import { randomUUID } from 'node:crypto';
import {
  describeEngineConfigurationChange,
  type FieldHashes,
} from '#main/lib/agent-engines/diagnostics/configuration-change.ts';
import type {
  CloseReason,
  CloseStatus,
} from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import { resolvePrimaryModelRequestContext } from '#main/lib/agent-engines/models/engine-model-connection.ts';
import {
  type ModelConnectionRequest,
  toEngineModelProtocol,
} from '#main/lib/agent-engines/model-connections/model-connection.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import { CodedError, errorName, hasErrorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { rewriteUserText } from '#platform/agent-sdk/plugin-commands.ts';
import type { SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import {
  SessionContextBudgetError,
  type SessionContextBudgetService,
} from '../context-budget/session-context-budget-service.ts';
import { updateSessionRecord } from '../turns/session-record.ts';
import type {
  EngineSession,
  EngineSessionRequest,
  EngineTurn,
  EngineTurnListener,
  TurnEngine,
} from '../turns/turn-engine.ts';
import { originOf } from '../turns/running-turn.ts';
import { buildEngineModeFromExecutionRoute } from './engine-mode.ts';
import { EngineModeTurn, type TurnDeps } from './engine-mode-turn.ts';
import type { EngineRuntime } from './engine-runtime.ts';
import { EngineRuntimes } from './engine-runtimes.ts';
import { type LaunchDeps, launchEngineRuntime } from './launch-runtime.ts';
import { getEngineWorkspaceDirectoryInitializationError } from './workspace-errors.ts';

const fullContextShare = 0.8;

export interface EngineModeDeps extends LaunchDeps, TurnDeps {
  contextBudget: Pick<SessionContextBudgetService, 'evaluate'>;
}

/** Runs turns on engines that are child processes, with one long-lived session per conversation. */
export class EngineModeEngine implements TurnEngine {
  readonly #deps: EngineModeDeps;
  readonly #runtimes: EngineRuntimes;
  #turnGeneration = 0;

  constructor(deps: EngineModeDeps) {
    this.#deps = deps;
    this.#runtimes = new EngineRuntimes(deps);
  }

  async open(stored: EngineSessionRequest): Promise<EngineSession> {
    const { subChatId } = stored.turn;
    const sessionId = stored.sessionId ?? randomUUID();
    // The binding is compared with the stored session id, so that id has to be there first.
    if (!stored.sessionId) updateSessionRecord(subChatId, { sessionId });
    const request = { ...stored, sessionId };
    await this.#applyCheckpoint(subChatId);
    const reused = await this.#reuse(request);
    let runtime = reused ?? (await this.#prepareEngineModeTurn(request));
    // The runtime must not stay open for good if the turn fails before it is submitted.
    this.#runtimes.settleEngineModeTurn(runtime, request.turn.hostTurnId);
    return {
      sessionId,
      launchKind: reused ? 'reuse' : runtime.session.resumed ? 'resume' : 'create',
      submit: (message, listener) => this.#startTurn(runtime, request, listener, message),
      rewind: async () => {
        if (!runtime.needsHistory) runtime = await this.#recreate(request);
      },
    };
  }

  async addDirectories(subChatId: string, directories: readonly string[]): Promise<boolean> {
    const tools = this.#runtimes.get(subChatId)?.tools;
    await tools?.addDirectories(directories);
    return tools !== undefined;
  }

  async release(subChatId: string, reason: CloseReason): Promise<CloseStatus> {
    try {
      await this.#runtimes.releaseEngineSession(subChatId, reason);
      if (reason === 'sub-chat-deleted') this.#deps.sidecar.clearForSubChats([subChatId]);
      return 'closed';
    } catch (error) {
      const log = conversationLogger(this.#deps.log, subChatId);
      log.warn('Failed to release an engine session', { reason, errorName: errorName(error) });
      return 'timed-out';
    }
  }

  releaseFor(isEnded: (work: RequestedWork) => boolean): Promise<void> {
    return this.#runtimes.releaseFor(isEnded);
  }

  async releaseAll(
    reason: 'shutdown' | 'identity-switch',
    except?: LocalIdentityScope,
  ): Promise<void> {
    if (except) {
      const others = this.#runtimes.listConversationsOfOthers(except);
      await Promise.all(others.map((subChatId) => this.release(subChatId, reason)));
      return;
    }
    try {
      await this.#runtimes.performReleaseAllEngineSessions(reason);
    } catch (error) {
      const diagnostics = this.#deps.host.getDiagnostics();
      this.#deps.log.warn('Failed to release the engine sessions', {
        errorName: errorName(error),
        diagnostics,
      });
    } finally {
      await this.#deps.toolServer.close();
    }
  }

  /** Gives up a session that has nearly filled its model, unless the engine has compacted it since. */
  async #applyCheckpoint(subChatId: string): Promise<void> {
    const { checkpointReason, contextUsage } = this.#runtimes.get(subChatId) ?? {};
    const isFull = (contextUsage?.percentage ?? 1) >= fullContextShare;
    if (!checkpointReason || !isFull || this.#deps.backgroundTasks.hasRegistered(subChatId)) return;
    await this.#runtimes.releaseEngineSession(subChatId, checkpointReason, {
      replaceHistory: true,
    });
  }

  async #reuse(request: EngineSessionRequest): Promise<EngineRuntime | undefined> {
    const { subChatId } = request.turn;
    const runtime = this.#runtimes.get(subChatId);
    if (!runtime?.isUsable()) return undefined;
    const change = describeEngineConfigurationChange(runtime.settings, digestSettings(request));
    if (change.changes.length > 0) {
      conversationLogger(this.#deps.log, subChatId).info('Engine configuration changed', {
        change,
      });
      return undefined;
    }
    this.#deps.host.cancelIdleClose(runtime.lease.runtimeId);
    await runtime.tools.load(request.directories);
    // An engine lists its tools only once. New ones wait while a restart would end a background command.
    const canStay =
      canonicalJsonDigest(runtime.tools.list()) === runtime.toolListDigest ||
      (await this.#deps.backgroundTasks.hasRunning(subChatId));
    return canStay && runtime.isUsable() ? runtime : undefined;
  }

  /** Replaces the conversation's runtime with a new one. */
  async #prepareEngineModeTurn(
    request: EngineSessionRequest & { sessionId: string },
  ): Promise<EngineRuntime> {
    const { turn, sessionId, cwd } = request;
    const { route, ownKey } = request.route;
    const mode = buildEngineModeFromExecutionRoute(route);
    if (!mode) throw new CodedError('ENGINE_UNAVAILABLE', { details: { reason: route.harness } });
    const current = (): EngineRuntime | undefined => this.#runtimes.get(turn.subChatId);
    const model: ModelConnectionRequest = {
      runtimeScopeId: turn.subChatId,
      sessionId,
      providerStrategyId: route.providerStrategyId,
      modelProtocol: toEngineModelProtocol(route.apiProtocol),
      ownKeyModelKey: ownKey && route.modeKey,
      keepsLocalKey: this.#deps.programs.isResident?.(mode.engine),
      modelId: route.modelId,
      modelLimits: route.limits,
      getModelRequestContext: (modelRequest) => {
        const { runtimeEpochId, harnessSessionId: engineSessionId } = current()?.scope ?? {};
        const session = { runtimeEpochId, engineSessionId };
        return resolvePrimaryModelRequestContext(mode.engine, session, modelRequest);
      },
      onModelContextPressure: () => {
        const runtime = current();
        if (runtime) runtime.checkpointReason = 'context-pressure';
      },
    };
    const launch = { ...request, ...mode, settings: digestSettings(request) };
    try {
      return await this.#runtimes.replace(turn, (signal) =>
        this.#deps.host.openRuntime(model, (lease, connection) =>
          launchEngineRuntime({ ...launch, lease, connection, signal }, this.#deps),
        ),
      );
    } catch (error) {
      throw (await getEngineWorkspaceDirectoryInitializationError(error, cwd)) ?? error;
    }
  }

  async #recreate(request: EngineSessionRequest & { sessionId: string }): Promise<EngineRuntime> {
    const { subChatId, hostTurnId } = request.turn;
    await this.#runtimes.releaseEngineSession(subChatId, 'history-replaced', {
      replaceHistory: true,
    });
    const runtime = await this.#prepareEngineModeTurn(request);
    this.#runtimes.settleEngineModeTurn(runtime, hostTurnId);
    return runtime;
  }

  #startTurn(
    runtime: EngineRuntime,
    request: EngineSessionRequest & { sessionId: string },
    { hostTurnId: turnId, onContextRetry }: EngineTurnListener,
    message?: SdkUserMessage,
  ): EngineTurn {
    const { chatId: sourceChatId, subChatId } = request.turn;
    const current = (): EngineRuntime | undefined => this.#runtimes.get(subChatId);
    runtime.onBackgroundTaskEnd = () =>
      request.onPassiveTurn({
        origin: originOf(request.turn),
        isPending: () => current() === runtime && runtime.reminders.length > 0,
        take: (listener) => this.#startTurn(runtime, request, listener),
      });
    return new EngineModeTurn(
      {
        runtime,
        key: { sourceChatId, subChatId, turnGeneration: ++this.#turnGeneration },
        turnId,
        message: message && expandCommand(message, request),
        compileCommand: request.plugins?.compileCommand,
        onSessionPromptStarting: (target, text) => this.#admitInput(target, request, text),
        onContextRetry,
        recreateRuntime: () => this.#recreate(request),
        killRuntime: async () => (await this.release(subChatId, 'user-cancel')) === 'closed',
        onEnd: (last) => {
          if (last.isUsable()) this.#runtimes.settleEngineModeTurn(last, turnId);
          else if (current() === last) void this.release(subChatId, 'subchat-cleanup');
        },
        contextUsage: {
          getRuntimeScope: () => current()?.scope,
          read: async () => current()?.contextUsage ?? null,
        },
        log: conversationLogger(this.#deps.log, subChatId, turnId),
      },
      this.#deps,
    );
  }

  #admitInput(
    runtime: EngineRuntime,
    request: EngineSessionRequest,
    currentUserMessage: string,
  ): string {
    const { subChatId } = request.turn;
    const { route } = request.route;
    try {
      this.#deps.contextBudget.evaluate({ subChatId, route, currentUserMessage, history: [] });
      return runtime.needsHistory ? request.buildHistory() : '';
    } catch (error) {
      const log = conversationLogger(this.#deps.log, subChatId);
      const outcome = 'resume_failed';
      if (!(error instanceof SessionContextBudgetError)) {
        log.warn('Native session input admission failed', { outcome, errorName: errorName(error) });
      } else if (hasErrorCode(error, 'session_context_recovery_unavailable')) {
        log.warn('Failed to fit the history into a new session', { outcome });
      }
      throw error;
    }
  }
}

/** Expands a plugin's command, unless the engine does so itself. */
function expandCommand(
  message: SdkUserMessage,
  { turn, plugins, commandBinding }: EngineSessionRequest,
): SdkUserMessage {
  if (plugins?.preparation.commandTransport !== 'host-compiled') return message;
  // An application's text must not run one of the user's commands.
  if (turn.policy.application) return message;
  return rewriteUserText(message, (said) => plugins.compileCommand(said, commandBinding));
}

function digestSettings({
  turn,
  route: model,
  cwd,
  sessionId,
  plugins,
}: EngineSessionRequest): FieldHashes {
  const { harness, modeKey, modelId, apiProtocol, limits } = model.route;
  const settings = {
    harness,
    model: [modeKey, modelId, apiProtocol, limits, model.supportsImages],
    thinking: model.thinking ?? null,
    policy: turn.policy,
    identity: turn.identityScope,
    cwd,
    sessionId,
    // Only these engines read plugins when they start. The others get them with their tools.
    plugins: plugins?.preparation.launchPlan
      ? [plugins.preparation.launchPlan.signature, plugins.filesRevision]
      : null,
  };
  return Object.fromEntries(
    Object.entries(settings).map(([name, value]) => [name, canonicalJsonDigest(value)]),
  );
}
