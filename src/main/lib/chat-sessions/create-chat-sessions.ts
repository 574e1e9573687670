import {
  type IdentityStatusSource,
  onIdentityChanged,
} from '#main/auth/identity/follow-identity.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { MainSessionRuntimes } from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import type { SessionModelRouteService } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { PluginRuntime } from '#main/lib/extensions/plugin-runtime/plugin-runtime.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import type { ProfileHooks } from '#main/lib/permissions/hooks/profile-hooks.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ToolDisplay } from '#shared/mcp/tool-display.ts';
import { watchArchivedQuestions } from './turns/archived-questions.ts';
import { SessionContextBudgetService } from './context-budget/session-context-budget-service.ts';
import { followTurns } from './debug-recorder/follow-turns.ts';
import type { AgentLoopDebugObserver } from './debug-recorder/observer.ts';
import type { AgentOptions } from './executor/agent-options.ts';
import { type AgentWorkspaces, EngineSessions } from './executor/engine-sessions.ts';
import { MainSessionEngine } from './executor/main-session-engine.ts';
import { TurnAnswer } from './executor/turn-answer.ts';
import { TurnEngines } from './turns/turn-engine.ts';
import { TurnPlugins } from './executor/turn-plugins.ts';
import { TurnPrompts } from './executor/turn-prompts.ts';
import type { TurnCatalog } from './executor/turn-settlement.ts';
import { UnifiedChatExecutor } from './executor/unified-chat-executor.ts';
import type { IdentityCompletions } from './fan-out/identity-completions.ts';
import type { StreamErrorPrechecks } from './fan-out/stream-error-prechecks.ts';
import type { ChatWindowBroadcast } from './fan-out/window-broadcast.ts';
import type { RuntimeMediaAssetStore } from './media/runtime-media-asset-store.ts';
import type { TurnProjectorDependencies } from './projection/projector-dependencies.ts';
import type { ManagedUploads } from './prompt/managed-image.ts';
import { TurnQueueService } from './queue/turn-queue-service.ts';
import { FailedWrites } from './recovery/failed-writes.ts';
import { SessionTranscripts } from './replay/session-transcripts.ts';
import type { TranscriptReader } from './replay/transcript-reader.ts';
import { TurnReplays } from './executor/turn-replays.ts';
import type { ApiErrorOptions } from './sdk-events/api-error-projection.ts';
import { SteerPresentation } from './steering/steer-presentation.ts';
import { TurnSteering } from './steering/turn-steering.ts';
import { WorkbenchSubmissions } from './turns/workbench-submissions.ts';
import type { SessionTitleService } from './titles/session-title-service.ts';
import type { AgentTurnEventStream } from './turn-events/agent-turn-event-stream.ts';
import { createTurnEventFeed } from './turns/turn-event-feed.ts';
import { type AgentSession, TurnExtensions } from './turns/turn-extensions.ts';
import { ApplicationTurns } from './turns/application-turns.ts';
import { ChatSessionService } from './turns/chat-session-service.ts';
import { ControlTurns } from './turns/control-turns.ts';
import { TurnInputLatencyTracker } from './turns/input-latency.ts';
import { RunningTurns } from './turns/running-turns.ts';
import { StartFailures } from './turns/start-failures.ts';
import { TurnDispatcher } from './turns/turn-dispatcher.ts';
import { TurnOutcomes } from './turns/turn-outcomes.ts';
import { createTurnSubmitter, type TurnSubmitter } from './queue/turn-submitter.ts';
import { VolatileAgentTurns } from './turns/volatile-agent-turns.ts';

export interface ChatSessionsDeps {
  inputs: TurnInputRepository;
  runtimes: MainSessionRuntimes;
  routes: Pick<SessionModelRouteService, 'resolveSessionRoute'>;
  catalog: TurnCatalog;
  titles: Pick<SessionTitleService, 'nameTask'>;
  windows: ChatWindowBroadcast;
  prechecks: StreamErrorPrechecks;
  turnEvents: AgentTurnEventStream;
  completions: Pick<IdentityCompletions, 'add'>;
  projection: TurnProjectorDependencies;
  interactions: Pick<DefaultRuntimeInteractionCoordinator, 'snapshot' | 'onChanged'>;
  approvals: { rejectPendingApprovalsForUserStop(subChatId: string): unknown };
  mediaStore: Pick<RuntimeMediaAssetStore, 'persist'>;
  workspaces: AgentWorkspaces & ManagedUploads;
  buildAgentOptions: (session: AgentSession) => AgentOptions;
  /** Without it, agents get only the skills of `buildAgentOptions`. */
  pluginRuntime?: Pick<PluginRuntime, 'prepare'>;
  getDeferredServices?: (subChatId: string) => readonly string[];
  /** Returns how to show a tool call. Without it, pages name the tools by themselves. */
  displayCall?: (subChatId: string, toolName: string, input: unknown) => ToolDisplay | undefined;
  approvePrompt: ClientApprovals['approvePrompt'];
  checkPrompt: ProfileHooks['checkPrompt'];
  apiErrors: ApiErrorOptions;
  transcriptReader: TranscriptReader;
  getAgentHome: () => string;
  debug: AgentLoopDebugObserver;
  tracking: Pick<TrackingService, 'track'>;
  /** Returns the signed-in user, whom some usage events name. */
  getAccount?: () => { accountId?: string; orgId?: string | null } | null | undefined;
  isSteeringEnabled: () => boolean;
  isPremiumEdition: () => boolean;
  log: CategoryLogger;
}

export interface ChatSessions {
  /** What a feature needs to run turns. It follows them through `agentTurnEventStream`. */
  submitter: TurnSubmitter;
  extensions: TurnExtensions;
  engines: TurnEngines;
  sessions: ChatSessionService;
  queue: TurnQueueService;
  executor: UnifiedChatExecutor;
  dispatcher: TurnDispatcher;
  controlTurns: ControlTurns;
  replays: TurnReplays;
  applicationTurns: ApplicationTurns;
  startFailures: StartFailures;
  failedWrites: FailedWrites;
  inputLatency: Pick<TurnInputLatencyTracker, 'find'>;
  /** Recovers from the last shutdown and follows identity changes. The returned function stops every turn. */
  start: (accounts: IdentityStatusSource) => AsyncDispose;
}

/** Builds the services behind conversations and connects them to each other. */
export function createChatSessions(deps: ChatSessionsDeps): ChatSessions {
  const { inputs, windows, interactions, tracking, approvePrompt, checkPrompt, workspaces, log } =
    deps;
  const intake = createIntake(deps);
  const { extensions, turns, outcomes, volatileAgentTurns, dispatcher, sessions, failedWrites } =
    intake;
  extensions.consumers.register(createTurnEventFeed(deps.turnEvents));
  followTurns(deps.turnEvents, deps.debug);
  const { engines, executor, replays } = createExecution(deps, intake);
  const steering = new TurnSteering({
    isEnabled: deps.isSteeringEnabled,
    inputs,
    turns,
    dispatcher,
    mentionHooks: extensions.mentionHooks,
    presentation: new SteerPresentation({ turns, windows, log }),
    interactions,
    approvePrompt,
    checkPrompt,
    workspaces,
    log,
  });
  dispatcher.setRunner({
    executeTask: (turn, params, options) => executor.executeScopedTask(turn, params, options),
    steer: (subChatId, inputId) => steering.steer(subChatId, inputId),
  });
  const queue = new TurnQueueService({
    inputs,
    turns,
    dispatcher,
    steering,
    extensions,
    approvePrompt,
    windows,
    tracking,
    log,
  });
  return {
    submitter: createTurnSubmitter({ sessions, queue, inputs, outcomes }),
    extensions,
    engines,
    sessions,
    queue,
    executor,
    dispatcher,
    controlTurns: new ControlTurns({ turns, dispatcher, extensions }),
    replays,
    applicationTurns: new ApplicationTurns({
      sessions,
      turns,
      dispatcher,
      volatileAgentTurns,
      log,
    }),
    startFailures: intake.startFailures,
    failedWrites,
    inputLatency: intake.latency,
    start(accounts) {
      const unsubscribe = interactions.onChanged(({ subChatId, pendingInteractions }) => {
        const isWaitingForUser = pendingInteractions.length > 0;
        sessions.getRunningTurn(subChatId)?.noteWaiting(isWaitingForUser);
        if (!isWaitingForUser) void steering.steerHeldMessages(subChatId);
      });
      const stopWatching = watchArchivedQuestions({
        interactions,
        stop: (subChatId) => executor.stopTaskByUser(subChatId),
        log,
      });
      const stop = start(accounts, { sessions, engines, failedWrites }, deps.debug);
      return () => {
        unsubscribe();
        stopWatching();
        return stop();
      };
    },
  };
}

/** Builds the services that accept inputs and decide when each one runs. */
function createIntake(deps: ChatSessionsDeps) {
  const { inputs, windows, interactions, tracking, isPremiumEdition, log } = deps;
  const extensions = new TurnExtensions();
  const turns = new RunningTurns();
  const outcomes = new TurnOutcomes();
  const latency = new TurnInputLatencyTracker();
  const volatileAgentTurns = new VolatileAgentTurns();
  const failedWrites = new FailedWrites();
  const startFailures = new StartFailures({ inputs, windows, tracking, isPremiumEdition });
  const dispatcher = new TurnDispatcher({
    inputs,
    turns,
    volatileAgentTurns,
    startFailures,
    extensions,
    outcomes,
    latency,
    events: deps.turnEvents,
    windows,
    failedWrites,
    log,
  });
  const sessions = new ChatSessionService({
    inputs,
    turns,
    dispatcher,
    volatileAgentTurns,
    outcomes,
    latency,
    extensions,
    interactions,
    workbenchSubmissions: new WorkbenchSubmissions({
      getAccount: () => deps.getAccount?.(),
      tracking,
      log,
    }),
    log,
  });
  return {
    extensions,
    turns,
    outcomes,
    volatileAgentTurns,
    startFailures,
    dispatcher,
    sessions,
    failedWrites,
    latency,
  };
}

/** Builds the executor and registers the in-process engine. */
function createExecution(
  deps: ChatSessionsDeps,
  { extensions, turns, dispatcher, sessions, failedWrites }: ReturnType<typeof createIntake>,
): Pick<ChatSessions, 'engines' | 'executor' | 'replays'> {
  const { windows, workspaces, approvePrompt, checkPrompt, apiErrors, log } = deps;
  const { routes, tracking, projection, prechecks, completions, debug } = deps;
  const { consumers, plugins, sessionHooks } = extensions;
  const turnPlugins = deps.pluginRuntime && new TurnPlugins({ runtime: deps.pluginRuntime, log });
  if (turnPlugins) {
    extensions.scopes.register(turnPlugins.scope);
    plugins.register(turnPlugins.contribute);
    extensions.mentionHooks.register(turnPlugins.describeMentionedSkills);
  }
  const engines = new TurnEngines();
  const { transcriptReader: reader, getAgentHome, runtimes } = deps;
  const transcripts = new SessionTranscripts({ reader, getAgentHome, runtimes, log });
  const mainSession = new MainSessionEngine({
    runtimes: deps.runtimes,
    buildAgentOptions: deps.buildAgentOptions,
    workspaces,
    plugins,
    sessionHooks,
    getRunningTurn: (subChatId) => sessions.getRunningTurn(subChatId),
    getDeferredServices: deps.getDeferredServices,
    apiErrors,
    debug,
    log,
  });
  engines.register('dovri-cli', mainSession);
  const executor = new UnifiedChatExecutor({
    sessions,
    turns,
    dispatcher,
    inputs: deps.inputs,
    engines,
    engineSessions: new EngineSessions({
      engines,
      routes,
      workspaces,
      tracking,
      transcripts,
      plugins: turnPlugins,
      contextBudget: new SessionContextBudgetService({ log }),
    }),
    prompts: new TurnPrompts({
      mentionHooks: extensions.mentionHooks,
      prepareHooks: extensions.prepareHooks,
      approvePrompt,
      checkPrompt,
      workspaces,
      windows,
    }),
    createAnswer: (turn) =>
      new TurnAnswer(turn, {
        projection,
        windows,
        prechecks,
        consumers,
        completions,
        failedWrites,
        displayCall: deps.displayCall,
        debug,
        log,
      }),
    extensions,
    approvals: deps.approvals,
    mediaStore: deps.mediaStore,
    catalog: deps.catalog,
    titles: deps.titles,
    apiErrors,
    tracking,
    windows,
    log,
  });
  const replays = new TurnReplays({ dispatcher, turns, routes, transcripts, workspaces });
  return { engines, executor, replays };
}

function start(
  accounts: IdentityStatusSource,
  { sessions, engines, failedWrites }: Pick<ChatSessions, 'sessions' | 'engines' | 'failedWrites'>,
  debug: Pick<AgentLoopDebugObserver, 'flushWrites'>,
): AsyncDispose {
  const recover = (scope: LocalIdentityScope | undefined): void => {
    if (!scope) return;
    // An answer that only waits for space on the disk was not interrupted.
    failedWrites.retry();
    runWithChatIdentityScope(scope, () => sessions.settleInterruptedTurns());
  };
  // A paused identity will return, and its turns wait for it.
  const unsubscribe = onIdentityChanged(accounts, (scope) => {
    void engines.releaseAll('identity-switch', scope);
    recover(scope);
  });
  recover(accounts.getLocalIdentityStatus().scope);
  return async () => {
    unsubscribe();
    // An idle engine, or one that takes long to end, need not wait for the slowest answer.
    await Promise.allSettled([sessions.dispose(), engines.releaseAll('shutdown')]);
    failedWrites.dispose();
    // A turn that was just starting may have opened its engine meanwhile.
    await engines.releaseAll('shutdown');
    await debug.flushWrites();
  };
}
