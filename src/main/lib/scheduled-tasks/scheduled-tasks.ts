import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import {
  getModelCatalogService,
  getModelLevel,
  getSessionModelRouteService,
} from '#main/lib/agent-engines/engines.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { getChatLifecycle } from '#main/lib/chat-sessions/lifecycle/chat-lifecycle.ts';
import { agentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';
import { archiveChatsBatch } from '#main/lib/data/chats/archive-chats.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getPreventSleep, preventSleepSetting } from '#main/lib/desktop/sleep/prevent-sleep.ts';
import { getHostMcpToolContext } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getMachineId } from '#main/lib/observability/machine-id.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { getActiveTrackingTransport } from '#main/lib/observability/tracking-transport.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import { findChatAccount } from '#main/lib/task-tools/delegation.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { buildValues } from '#shared/build-values.ts';
import type { ApprovalPolicy } from '#shared/chat-session/turn-policy.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { resolveScheduledTaskAdmissionEndpoint } from './admission/admission-endpoint.ts';
import type { AdmissionContext } from './admission/admission-record.ts';
import { ScheduledTaskSlotClient } from './admission/slot-client.ts';
import { AgreedAccessSeal } from './agreed-access.ts';
import { CronService } from './cron-service.ts';
import { applicationRuns } from './engine/application-runs.ts';
import { CronScheduler } from './engine/cron-scheduler.ts';
import { createTaskExecutor } from './engine/task-executor.ts';
import { CronModels } from './payload.ts';
import type { TaskRow } from './task-repository.ts';
import { CronTracking } from './tracking/cron-tracking.ts';
import type { Fields, HostConditions } from './tracking/facts.ts';

/** Scheduled runs use only the catalogue's models unless the deployment allows the user's own. */
const ownKeyModelsGate = defineGate({
  key: 'cron.ownKeyModels.enabled',
  defaultValue: true,
  rule: exactlyTrue,
});

const log = createCategoryLogger('Cron');

type RunAccess = Pick<ApprovalPolicy, 'agreedAccess' | 'agreedFolder'>;

interface ScheduledTasks {
  cronScheduler: CronScheduler;
  cronService: CronService;
  /** What the runs in progress may do unasked, by the conversation. */
  runAccess: ReadonlyMap<string, RunAccess>;
}

const scheduledTasks = new LazyService<ScheduledTasks>(createScheduledTasks);

/** Returns the services of scheduled tasks. Their first use starts the scheduler. */
export const getScheduledTasks = scheduledTasks.get;

/** Lets the scheduler run from its first use on, until disposed. */
export function enableScheduler(): Dispose {
  return scheduledTasks.follow(({ cronScheduler, cronService }) => {
    cronService.registerModeAdmission();
    cronScheduler.start();
    return () => {
      cronScheduler.stop();
      cronService.unregisterModeAdmission();
    };
  });
}

function createScheduledTasks(): ScheduledTasks {
  const { submitter, sessions } = getChatSessions();
  const track = trackingService.track.bind(trackingService);
  const common = { now: Date.now, track, log };
  const models = new CronModels({
    listModels: () => getModelCatalogService().listModels(),
    resolveNewRoute: (modelKey) => getSessionModelRouteService().resolveNewRoute(modelKey),
    areOwnKeyModelsAllowed: () => ownKeyModelsGate.get(),
    log,
  });
  const { creation } = getChatLifecycle();
  const access = new AgreedAccessSeal({ secrets: () => getShell().secrets, log });
  const runAccess = new Map<string, RunAccess>();
  const applyAccess = (subChatId: string, task: TaskRow, agreedFolder?: string): Dispose => {
    const agreedAccess = access.open(task);
    if (agreedAccess) runAccess.set(subChatId, { agreedAccess, agreedFolder });
    return () => void runAccess.delete(subChatId);
  };
  const cronScheduler = new CronScheduler({
    ...common,
    accounts: getAuthManagerV2(),
    onSystemResumed: (listener) => getShell().power.onResumed(listener),
    execute: applicationRuns.or(
      createTaskExecutor({ models, creation, submitter, applyAccess, prepareAccount, log }),
    ),
    slotClient: new ScheduledTaskSlotClient({
      ...common,
      getEndpoint: resolveScheduledTaskAdmissionEndpoint,
      getContext: getAdmissionContext,
    }),
    tracking: new CronTracking({
      ...common,
      getClientInstanceId,
      getContext: getTrackingContext,
      hostConditions,
      sessionId: trackingService.getDefaultSessionId(),
      send: (event, canDeliver) => trackingService.trackImmediate(event, undefined, canDeliver),
      turnEvents: agentTurnEventStream,
      interactions: runtimeInteractionCoordinator,
    }),
    getClientInstanceId,
    random: Math.random,
  });
  const cronService = new CronService({
    ...common,
    scheduler: cronScheduler,
    models,
    getPreferredModel: getModelLevel,
    access,
    findChatAccount: () => {
      const { subChatId = '' } = getHostMcpToolContext() ?? {};
      return findChatAccount(sessions.getRunningTurn(subChatId)?.callerContext);
    },
    conversations: {
      isRunning: (subChatId) => sessions.isTaskRunning(subChatId),
      stop: (subChatId) => sessions.stopByUser(subChatId),
      archive: archiveChatsBatch,
    },
  });
  return { cronScheduler, cronService, runAccess };
}

function getClientInstanceId(): string {
  return `${getMachineId()}:${buildValues.channel}`;
}

function getAdmissionContext(): AdmissionContext | undefined {
  const account = getAuthManagerV2().getCommittedAuthContextSnapshot();
  if (!account) return undefined;
  return {
    accountId: account.accountId,
    environmentKey: getServiceEndpoints().getDeploymentEnvironment(),
  };
}

async function prepareAccount(taskId: string): Promise<void> {
  const accounts = getAuthManagerV2();
  const { authContextMode } = resolveScheduledTaskAdmissionEndpoint();
  if (authContextMode !== 'sameIdentityDeviceRefresh') return;
  if (getAdmissionContext() || !accounts.isAuthenticated()) return;
  try {
    const { state } = await accounts.refreshLocalIdentityStatus();
    if (getAdmissionContext()) return;
    log.warn('Cron execution auth context remains unavailable after calibration', {
      taskId,
      state,
    });
  } catch (error) {
    log.warn('Cron execution auth context calibration failed', {
      taskId,
      error: errorMessage(error),
    });
  }
}

function getTrackingContext(): Fields {
  const account = getAuthManagerV2().getCommittedAuthContextSnapshot();
  const transport = getActiveTrackingTransport();
  return {
    product: buildValues.product,
    market: 'cn',
    environment: 'production',
    channel: buildValues.channel,
    platform: process.platform,
    app_version: getApplicationVersion(),
    profile_id: AppProfile.id,
    identity_target: account?.identity.target ?? 'unknown',
    tier: account?.edition.tier ?? 'unknown',
    deployment: account?.edition.deployment ?? 'unknown',
    user_id: account?.accountId ?? '',
    org_id: account?.orgId ?? '',
    tracking_transport: transport.id,
    tracking_scope: transport.scopeKey?.(),
  };
}

/** The shell does not tell whether the network is up. */
function hostConditions(): HostConditions {
  return {
    prevent_sleep_enabled: getSetting(preventSleepSetting),
    prevent_sleep_active: getPreventSleep().isPreventSleepActive(),
    prevent_sleep_capability: 'supported',
    network_state: 'unknown',
  };
}
