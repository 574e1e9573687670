import type { AuthManager } from '#main/auth/auth-manager.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { MainSessionRuntimes } from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import type { QueryRuntime } from '#main/lib/agent-engines/main-session/query-runtime.ts';
import type { SessionModelRouteService } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AgentOptions, AgentSession } from './executor/agent-options.ts';
import { type AgentWorkspaces, MainSessionAgents } from './executor/main-session-agents.ts';
import { readSessionRecord } from './executor/session-record.ts';
import type { AnswerReaders } from './executor/turn-answer.ts';
import { storeQuestion } from './executor/turn-question.ts';
import { UnifiedChatExecutor } from './executor/unified-chat-executor.ts';
import type { ChatWindowBroadcast } from './fan-out/window-broadcast.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import type { ProfileHooks } from '#main/lib/permissions/hooks/profile-hooks.ts';
import type { RuntimeMediaAssetStore } from './media/runtime-media-asset-store.ts';
import { persistSdkToolImages } from './media/tool-images.ts';
import { TurnQueueService } from './queue/turn-queue-service.ts';
import type { ApiErrorOptions } from './sdk-events/api-error-projection.ts';
import type { ManagedUploads } from './prompt/managed-image.ts';
import { TurnSteering } from './steering/turn-steering.ts';
import { ChatSessionService } from './turns/chat-session-service.ts';

export interface ChatSessionsDeps extends AnswerReaders, ApiErrorOptions {
  inputs: TurnInputRepository;
  runtimes: MainSessionRuntimes;
  routes: SessionModelRouteService;
  windows: ChatWindowBroadcast;
  interactions: Pick<DefaultRuntimeInteractionCoordinator, 'snapshot'>;
  mediaStore: Pick<RuntimeMediaAssetStore, 'persist'>;
  /** What the host gives an agent for as long as it is open. */
  buildAgentOptions: (session: AgentSession) => AgentOptions;
  checkPrompt: ProfileHooks['checkPrompt'];
  /** The organisation looks at each message before it counts, and may change it. */
  approvePrompt: ClientApprovals['approvePrompt'];
  tracking: Pick<TrackingService, 'track'>;
  isSteeringEnabled: () => boolean;
  workspaces: AgentWorkspaces & ManagedUploads;
  log: CategoryLogger;
}

export interface ChatSessions {
  sessions: ChatSessionService;
  queue: TurnQueueService;
  /** Ends what runs with the application, and at once when the identity has gone. */
  start: (accounts: Accounts) => AsyncDispose;
}

type Accounts = Pick<AuthManager, 'onLocalIdentityStatusChanged' | 'getLocalIdentityStatus'>;

/** The services behind the conversations, joined to each other. */
export function createChatSessions(deps: ChatSessionsDeps): ChatSessions {
  const { inputs, runtimes, routes, windows, interactions, log } = deps;
  const agents = new MainSessionAgents({
    runtimes,
    routes,
    workspaces: deps.workspaces,
    buildAgentOptions: deps.buildAgentOptions,
    getRunningTurn: (subChatId) => sessions.getRunningTurn(subChatId),
  });
  const executor = new UnifiedChatExecutor({
    ...deps,
    agents,
    storeQuestion: (params) => storeQuestion(params, (inputId) => inputs.markConsumed(inputId)),
    persistToolImages: (events, chatId) => persistSdkToolImages(events, chatId, deps.mediaStore),
  });
  const sessions = new ChatSessionService({
    inputs,
    windows,
    interactions,
    executeTask: (turn, params) => executor.executeTask(turn, params),
    steer: (subChatId, inputId) => steering.steer(subChatId, inputId),
    tracking: deps.tracking,
    log,
  });
  const isEnabled = deps.isSteeringEnabled;
  const steering = new TurnSteering({ ...deps, sessions, isEnabled });

  /** The agent answers unasked; that becomes a turn as soon as the conversation is free. */
  async function beginUnaskedTurn(runtime: QueryRuntime): Promise<void> {
    const { subChatId } = runtime;
    try {
      // If another turn comes first, it takes along what the agent has said.
      await sessions.getRunningTurn(subChatId)?.completion;
      await businessAdmission.whenTaskExecutionAvailable();
      const { chatId } = readSessionRecord(subChatId);
      sessions.startTurn({ chatId, subChatId }, (turn) => executor.answerUnasked(turn, runtime));
    } catch (error) {
      log.warn('An unasked answer is not shown', { error: errorMessage(error) });
    }
  }
  runtimes.setMainSessionPassiveTurnHandler((runtime) => {
    void runWithChatIdentityScope(runtime.identityScope, () => beginUnaskedTurn(runtime));
  });
  const queue = new TurnQueueService({ ...deps, sessions, steering });

  function start(accounts: Accounts): AsyncDispose {
    const settleInterruptedTurns = (): void => {
      const { scope } = accounts.getLocalIdentityStatus();
      if (scope) runWithChatIdentityScope(scope, () => sessions.settleInterruptedTurns());
    };
    const unlisten = accounts.onLocalIdentityStatusChanged((change) => {
      // One that is paused comes back, and its turns wait for it.
      if (change !== 'invalidated' || accounts.getLocalIdentityStatus().pausedScope) return;
      void runtimes.closeMainSessionsOfOthers(accounts.getLocalIdentityStatus().scope);
      settleInterruptedTurns();
    });
    settleInterruptedTurns();
    return async () => {
      unlisten();
      await sessions.dispose();
      await runtimes.closeMainSessionRuntimeSet('shutdown');
    };
  }
  return { sessions, queue, start };
}
