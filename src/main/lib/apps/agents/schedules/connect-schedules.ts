import type { TurnExtensions } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import { applicationRuns } from '#main/lib/scheduled-tasks/engine/application-runs.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createScheduledTaskCapability } from '../../capabilities/session-capabilities.ts';
import type { AppHostService } from '../../host/app-host-service.ts';
import type { AppCapability } from '../../host/runtime-source.ts';
import { type HostIdentityLease, runWithHostIdentityLease } from '../../identity/host-identity.ts';
import type { AppPackageLifecycle } from '../../packages/lifecycle/package-lifecycle.ts';
import { ScheduledAgentRuns } from './scheduled-runs.ts';
import { AppScheduledTaskService, hashAppIdentity } from './scheduled-task-service.ts';

const longestStartMs = 20_000;

type TaskDeps = ConstructorParameters<typeof AppScheduledTaskService>[0];

/** The user's scheduled tasks, among which those of applications are. */
export type ScheduleEnvironment = Pick<TaskDeps, 'getScheduledTasks' | 'confirmSchedules'>;

interface Deps extends Pick<ConstructorParameters<typeof ScheduledAgentRuns>[0], 'openAgents'> {
  readonly host: Pick<AppHostService, 'findInstalled'>;
  readonly lease: HostIdentityLease;
  readonly databases: TaskDeps['databases'];
  readonly environment: ScheduleEnvironment;
  readonly extensions: Pick<TurnExtensions, 'policies' | 'prepareHooks'>;
  readonly log: CategoryLogger;
}

export interface AppSchedules {
  /** Serves the capability "scheduledTasks" to the code of applications. */
  readonly serve: AppCapability;
  /** Carries out what applications have scheduled, once they have started, until disposed. */
  readonly start: (
    installed: Pick<AppPackageLifecycle<never>, 'managementSnapshot' | 'onManagementChanged'>,
  ) => Dispose;
}

/** Connects the applications of an identity with the scheduled tasks of the user. */
export function connectSchedules(deps: Deps): AppSchedules {
  const { host, lease, databases, environment, extensions, openAgents, log } = deps;
  const findInstallationId = (appId: string): string | undefined =>
    host.findInstalled(appId)?.installationId;
  const tasks = new AppScheduledTaskService({
    ...environment,
    databases,
    findInstalled: (appId) => host.findInstalled(appId),
  });
  const runs = new ScheduledAgentRuns({
    openAgents,
    isInstalled: ({ appId, installationId }: AppScope) =>
      findInstallationId(appId) === installationId,
    log,
  });
  const readIdentity = (): string | undefined => {
    try {
      return hashAppIdentity();
    } catch {
      return undefined;
    }
  };
  const serve = createScheduledTaskCapability({ tasks, readIdentity, findInstallationId });
  return {
    async serve(...call) {
      // An application that starts with the program can be faster than the scheduler.
      await waitAtMost(longestStartMs, environment.getScheduledTasks().cronScheduler.started);
      return serve(...call);
    },
    start(installed) {
      const pauseUnavailable = (): void => {
        const { status, items } = installed.managementSnapshot;
        if (status !== 'ready') return;
        const isAvailable = (appId: string, installationId: string): boolean =>
          items.some(
            (app) => app.enabled && app.appId === appId && app.installationId === installationId,
          );
        runWithHostIdentityLease(lease, () => tasks.pauseUnavailable(isAvailable)).catch(
          (error: unknown) => {
            const fields = { error: errorMessage(error) };
            log.warn('Failed to pause the scheduled tasks of removed applications', fields);
          },
        );
      };
      pauseUnavailable();
      const disposals = [
        installed.onManagementChanged(pauseUnavailable),
        runs.register(extensions),
        applicationRuns.provide((run) => runWithHostIdentityLease(lease, () => runs.execute(run))),
      ];
      return () => disposeAll(disposals);
    },
  };
}
