import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { projectEngineNativeToolPolicy } from '#main/lib/agent-engines/admission/native-tool-policy.ts';
import {
  resolveTurnSafetyPlans,
  TURN_SAFETY_INTERNAL_HEADERS,
} from '#main/lib/agent-engines/admission/safety-plans.ts';
import type {
  EngineSessionBindingService,
  PreparedBinding,
} from '#main/lib/agent-engines/bindings/binding-service.ts';
import { createOpenCodeHistoryCompatibilityKey } from '#main/lib/agent-engines/bindings/opencode-history.ts';
import type { FieldHashes } from '#main/lib/agent-engines/diagnostics/configuration-change.ts';
import type { EngineInteractionHandler } from '#main/lib/agent-engines/events/engine-interaction.ts';
import type {
  EngineId,
  EnginePlugins,
  EngineSession,
  EngineSessionConfig,
} from '#main/lib/agent-engines/events/engine-session.ts';
import { guestStorageId } from '#main/lib/agent-engines/harness-storage/harness-storage.ts';
import { toModelSettings } from '#main/lib/agent-engines/main-session/model-settings.ts';
import { describeUserEnvironment } from '#main/lib/agent-engines/main-session/reminders.ts';
import type { ModelConnection } from '#main/lib/agent-engines/model-connections/model-connection.ts';
import type { RuntimeBackgroundTaskRegistry } from '#main/lib/agent-engines/runtime-host/background-tasks.ts';
import { normalizeMcpServers } from '#main/lib/agent-engines/runtime-host/mcp-servers.ts';
import type { RuntimeLease } from '#main/lib/agent-engines/runtime-host/runtime-host.ts';
import { bindRuntimeToolPrincipal } from '#main/lib/agent-engines/runtime-host/tool-principals.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { sandboxConversations } from '#main/lib/host-tools/sandbox/conversations.ts';
import { readVmPaths } from '#main/lib/host-tools/vm/task-folders.ts';
import { buildAwarenessSinkRuntimeEnv } from '#main/lib/memory/review-sink/sink-config.ts';
import { refuseToolCall } from '#main/lib/mcp/gateway/call-control.ts';
import { toPublicFetch } from '#main/lib/network/request-options.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import type { AgentDefinition } from '#platform/agent-sdk/options.ts';
import type { BackgroundTask } from '#platform/agent-sdk/tools/background-tasks.ts';
import { DisposableStore } from '#shared/async/disposable.ts';
import { builtinServerName } from '#shared/mcp/tool-names.ts';
import { type AgentOptionsDeps, resolveAgentOptions } from '../executor/agent-plugins.ts';
import { executionEnvironmentOf } from '../environment/policy-environment.ts';
import type { EngineSessionRequest } from '../turns/turn-engine.ts';
import { openCodeTurnHookResumeGate } from '../hooks/turn-hook-resume-gate.ts';
import { RuntimeEventEnvelopeSequencer } from '../projection/runtime-events/envelope.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import { answerEngineInteraction } from './engine-interactions.ts';
import { admitTurn, takesSubAgents, toEngineModelEndpoint } from './engine-mode.ts';
import type { EngineRuntime } from './engine-runtime.ts';
import { EngineTools } from './engine-tools.ts';
import type { EngineToolServer, ToolPrincipal } from './tool-server.ts';

/** How the engines' programs are started on this machine. */
export interface EnginePrograms {
  /** The engine gets the configuration's environment on top of the usual one. */
  createSession: (
    config: EngineSessionConfig,
    handler: EngineInteractionHandler,
  ) => Promise<EngineSession>;
  /** Returns OpenCode's database file and a text that identifies its build. */
  describeOpenCode: (taskId: string) => { storageNamespace: string; artifactIdentity: string };
  /** Returns where the engine stores results that it has shortened again, if the model is told to read them there. */
  findStoredResults?: (engine: EngineId, taskId: string) => string | undefined;
  /** Returns true if the engine's process is to outlive its runtime, for the conversation's next one. */
  isResident?: (engine: EngineId) => boolean;
  shutdownResidentProcesses: () => Promise<void>;
}

export interface LaunchDeps extends AgentOptionsDeps {
  programs: EnginePrograms;
  bindings: EngineSessionBindingService;
  toolServer: EngineToolServer;
  backgroundTasks: RuntimeBackgroundTaskRegistry;
  getRunningTurn: (subChatId: string) => RunningTurn | undefined;
  /** Reaches web pages and the gateway. */
  fetch: typeof globalThis.fetch;
  temporaryDirectory: () => string;
}

interface Launch extends EngineSessionRequest {
  engine: EngineId;
  sessionId: string;
  settings: FieldHashes;
  lease: RuntimeLease;
  connection: ModelConnection;
  signal: AbortSignal;
}

const toolNamesNote = `All your tools come from the ${builtinServerName} server, so their names may carry its prefix.`;

/** Starts the tools and the engine of a runtime. A failed attempt leaves nothing running. */
export async function launchEngineRuntime(
  launch: Launch,
  deps: LaunchDeps,
): Promise<EngineRuntime> {
  const resources = new DisposableStore();
  try {
    return await start(launch, deps, resources);
  } catch (error) {
    await resources.dispose().catch(() => deps.log.warn('Failed to clean up after a launch'));
    throw error;
  }
}

async function start(
  launch: Launch,
  deps: LaunchDeps,
  resources: DisposableStore,
): Promise<EngineRuntime> {
  const { engine, turn, route, cwd, sessionId, lease, connection, signal } = launch;
  const { chatId, identityScope } = turn;
  let runtime: EngineRuntime | undefined;
  const { tools, agent } = await openTools(launch, deps, resources, (task) => {
    runtime?.reminders.push(describeEndedTask(task));
    runtime?.onBackgroundTaskEnd?.();
  });
  const mcpServers = await bindToolServer(launch, deps, resources, {
    listTools: () => tools.list(),
    callTool: async (call) =>
      runWithChatIdentityScope(identityScope, () => runtime?.onToolCall?.(call)) ??
      refuseToolCall('The turn has ended.'),
  });
  const { nativeDeniedToolNames } = projectEngineNativeToolPolicy({
    engine,
    interactionMode: turn.mode,
    deniedToolNames: ['*'],
    currentMcpToolNames: [],
  });
  const binding = await prepareBinding(launch, deps, { mcpServers, nativeDeniedToolNames });
  const session = await deps.programs.createSession(
    {
      engineId: engine,
      taskId: storageIdOf(turn),
      workingDir: cwd,
      environment: buildAwarenessSinkRuntimeEnv({}, turn),
      ...describeAgent(launch, agent),
      model: toEngineModelEndpoint(route, connection),
      mcpServers,
      nativeDeniedToolNames,
      resident: deps.programs.isResident?.(engine),
      resumeSessionId: binding?.resumeSessionId,
      diagnosticContext: { executionEnv: executionEnvironmentOf(turn.policy) },
      signal,
    },
    (request, context) =>
      answerEngineInteraction(request, { ...context, engine, canUseTool: agent.canUseTool }),
  );
  resources.add(() => session.close());
  signal.throwIfAborted();
  const { harnessSessionId = sessionId, resumed } = session;
  binding?.attach(harnessSessionId);
  const source = resumed ? 'resume' : 'startup';
  const { context } = await tools.hooks.run({ hook_event_name: 'SessionStart', source }, signal);
  runtime = {
    lease,
    scope: {
      runtimeEpochId: lease.runtimeId,
      hostSessionId: sessionId,
      harnessId: engine,
      harnessSessionId,
    },
    chatId,
    identityScope,
    requester: turn.policy.requester,
    cwd,
    model: route,
    settings: launch.settings,
    toolListDigest: canonicalJsonDigest(tools.list()),
    session,
    tools,
    sequencer: new RuntimeEventEnvelopeSequencer(),
    binding,
    reminders: [describeUserEnvironment(getLanguage()), ...context],
    needsHistory: !resumed,
    isUsable: () => session.isReusable && connection.isCurrent(),
    // The store forgets a disposal that failed, so the session is asked again on every attempt.
    close: () => resources.dispose().then(() => session.close()),
  };
  return runtime;
}

/** Returns the agent's instructions, and its sub-agents if the engine can start any. */
function describeAgent(launch: Launch, agent: Awaited<ReturnType<typeof openTools>>['agent']) {
  const { engine } = launch;
  return {
    systemPrompt: [
      agent.systemPrompt,
      toolNamesNote,
      ...(takesSubAgents(engine) ? [] : ['You cannot start sub-agents.']),
    ].join('\n\n'),
    ...(takesSubAgents(engine) && {
      agents: { ...listPluginAgents(launch), ...agent.agents },
      plugins: toEnginePlugins(launch),
    }),
  };
}

function storageIdOf({ chatId, policy }: RunningTurn): string {
  return policy.requester === 'guest' ? guestStorageId(chatId) : chatId;
}

async function openTools(
  { engine, turn, route, cwd, directories, sessionId }: Launch,
  deps: LaunchDeps,
  resources: DisposableStore,
  onTaskEnd: (task: BackgroundTask) => void,
) {
  const { chatId, subChatId, policy } = turn;
  const { backgroundTasks } = deps;
  const lifetime = new AbortController();
  resources.add(() => lifetime.abort());
  const closed = lifetime.signal;
  const getRunningTurn = () => deps.getRunningTurn(subChatId);
  const agent = resolveAgentOptions(
    { chatId, subChatId, cwd, policy, getRunningTurn, closed },
    deps,
  );
  admitTurn(engine, turn, Object.keys(agent.hooks ?? {}));
  const options = {
    ...agent,
    sessionId,
    cwd,
    temporaryDirectory: deps.temporaryDirectory(),
    transport: { fetch: deps.fetch, fetchPage: toPublicFetch(deps.fetch), baseUrl: '' },
    model: () => toModelSettings(route),
    log: deps.log,
  };
  const taskListener = {
    onStart: (task: BackgroundTask) =>
      backgroundTasks.register(subChatId, closed, async () => task.status === 'running'),
    onEnd: (task: BackgroundTask) => {
      // Probing drops the registration of the task that has ended.
      void backgroundTasks.hasRunning(subChatId);
      if (task.status !== 'stopped' && !task.report) onTaskEnd(task);
    },
  };
  const isInVm = policy.executionEnvironment === 'vm';
  const tools = new EngineTools(
    engine,
    options,
    taskListener,
    isInVm ? () => readVmPaths(chatId, cwd) : undefined,
  );
  resources.add(() => tools.close());
  await tools.load(directories);
  const storedResults = deps.programs.findStoredResults?.(engine, storageIdOf(turn));
  if (storedResults) {
    sandboxConversations.noteStoredResults(subChatId, storedResults);
    await tools.files.allowReading(storedResults);
  }
  return { tools, agent };
}

async function bindToolServer(
  { turn: { policy } }: Launch,
  { toolServer }: LaunchDeps,
  resources: DisposableStore,
  principal: ToolPrincipal,
): Promise<ReturnType<typeof normalizeMcpServers>> {
  const { current: plan } = resolveTurnSafetyPlans({
    executionEnvironment: executionEnvironmentOf(policy),
    deniedToolNames: policy.disallowedTools,
  });
  const headers = {
    [TURN_SAFETY_INTERNAL_HEADERS.executionEnvironment]: plan.executionEnvironment,
    [TURN_SAFETY_INTERNAL_HEADERS.planSignature]: plan.signature,
  };
  const entry = {
    type: 'http',
    url: await toolServer.getUrl(),
    hostInvocationContext: true,
    headers,
  };
  const unbound = { mcpServers: { [builtinServerName]: entry } };
  const { config, release } = bindRuntimeToolPrincipal(unbound, principal, toolServer.principals);
  if (release) resources.add(release);
  return normalizeMcpServers(config.mcpServers);
}

function listPluginAgents({ plugins, turn }: Launch): Record<string, AgentDefinition> {
  if (!plugins || turn.policy.exclusiveSubAgents) return {};
  return Object.assign({}, ...plugins.contributions.plugins.map(({ agents }) => agents));
}

function toEnginePlugins({ plugins, turn }: Launch): EnginePlugins | undefined {
  // The engine would offer all commands and skills of the user's plugins to the application.
  if (turn.policy.application) return undefined;
  const { launchPlan } = plugins?.preparation ?? {};
  return launchPlan && { launchPlan, filesRevision: plugins?.filesRevision ?? null };
}

/** Only OpenCode can reopen a session in a new process. The other engines are given the history again. */
async function prepareBinding(
  { engine, turn, route: { route }, cwd, sessionId, signal }: Launch,
  { bindings, programs }: LaunchDeps,
  tools: {
    mcpServers: ReturnType<typeof normalizeMcpServers>;
    nativeDeniedToolNames: readonly string[];
  },
): Promise<PreparedBinding | undefined> {
  if (engine !== 'opencode') return undefined;
  const { modelId, apiProtocol, limits } = route;
  return bindings.prepareWithRetry(
    {
      ...programs.describeOpenCode(storageIdOf(turn)),
      subChatId: turn.subChatId,
      hostSessionId: sessionId,
      workingDirectory: cwd,
      executionLocationKey: executionEnvironmentOf(turn.policy),
      historyCompatibilityKey: createOpenCodeHistoryCompatibilityKey(
        tools.mcpServers,
        { apiProtocol },
        tools,
      ),
      turnHookCompatibilityKey:
        (openCodeTurnHookResumeGate.get() && turn.policy.hooksRevision) || undefined,
      inputBudgetTokens: limits.maxInputTokens ?? limits.contextWindow,
      modelId,
      apiProtocol,
    },
    signal,
  );
}

function describeEndedTask({ id, status, exitCode }: BackgroundTask): string {
  return `The background task ${id} has ${status} with exit code ${exitCode ?? 'unknown'}. TaskOutput returns its output.`;
}
