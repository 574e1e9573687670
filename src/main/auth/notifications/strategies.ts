import { NOTIFICATION_EVENTS } from '#shared/account/server-notifications.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { NotificationEvent } from './frames.ts';

/** What the strategies act on. The configuration refreshers return "failed" if they fail. */
export interface StrategyContext {
  logger: CategoryLogger;
  refreshFullConfig(): Promise<unknown>;
  refreshConfigModules?(modules: string[]): Promise<unknown>;
  refreshEnvironmentVariables?(): Promise<boolean>;
  /** Also tells every window about the change. */
  refreshMarketCapabilitySettings?(): Promise<boolean>;
  handleForceLogoutEvent(): Promise<boolean>;
  handleTrustedDeviceRequestResult?(param: string | undefined): Promise<boolean>;
  handleTrustedDeviceRequestReviewed?(param: string | undefined): Promise<boolean>;
  handleSeatChanged(): Promise<boolean>;
  handleUserDeletedEvent(): Promise<void>;
  handleUserDisabledEvent(): Promise<void>;
}

export interface NotificationStrategy {
  /** The channel delivers the event again after "failed". */
  handle(context: StrategyContext, event: NotificationEvent): Promise<'success' | 'failed'>;
}

const configChangedStrategy: NotificationStrategy = {
  async handle(context, event) {
    const { sync_mode: syncMode, param = '' } = event;
    const modules = param.split(',').flatMap((name) => name.trim() || []);
    const result =
      syncMode === 'incremental' && modules.length > 0 && context.refreshConfigModules
        ? await context.refreshConfigModules(modules)
        : await context.refreshFullConfig();
    if (result !== 'failed') return 'success';
    context.logger.warn('Notification channel config refresh failed', {
      ...describe(event),
      syncMode,
      ...(modules.length > 0 && { modules }),
    });
    return 'failed';
  },
};

const environmentVariablesChangedStrategy = delegate({
  run: (context) => context.refreshEnvironmentVariables?.(),
  failed: 'Notification channel environment variables refresh failed',
  unavailable: 'Notification channel environment variables refresh unavailable',
});

const marketSettingsChangedStrategy = delegate({
  run: (context) => context.refreshMarketCapabilitySettings?.(),
  failed: 'Notification channel market settings refresh failed',
  unavailable: 'Notification channel market settings refresh unavailable',
});

const trustedDeviceForceLogoutStrategy = delegate({
  run(context, event) {
    context.logger.info('Notification channel force logout event received', describe(event));
    return context.handleForceLogoutEvent();
  },
  failed: 'Notification channel force logout decision check failed, awaiting retry',
});

const trustedDeviceRequestResultStrategy = delegate({
  run: (context, { param }) => context.handleTrustedDeviceRequestResult?.(param),
  failed: 'Trusted device request_result handling failed, awaiting retry',
  unavailable: 'Trusted device request_result handler unavailable, awaiting retry',
});

const trustedDeviceRequestReviewedStrategy = delegate({
  run: (context, { param }) => context.handleTrustedDeviceRequestReviewed?.(param),
  failed: 'Trusted device request_reviewed handling failed, awaiting retry',
  unavailable: 'Trusted device request_reviewed handler unavailable, awaiting retry',
});

const seatChangedStrategy = delegate({
  run: (context) => context.handleSeatChanged(),
  failed: 'Failed to read the changed seat, awaiting retry',
});

/** Maps each event type to its strategy. */
export const notificationStrategies: ReadonlyMap<string, NotificationStrategy> = new Map([
  [NOTIFICATION_EVENTS.configChanged, configChangedStrategy],
  [NOTIFICATION_EVENTS.environmentVariablesChanged, environmentVariablesChangedStrategy],
  [NOTIFICATION_EVENTS.marketSettingsChanged, marketSettingsChangedStrategy],
  [NOTIFICATION_EVENTS.forceLogout, trustedDeviceForceLogoutStrategy],
  [NOTIFICATION_EVENTS.deviceRequestResult, trustedDeviceRequestResultStrategy],
  [NOTIFICATION_EVENTS.deviceRequestReviewed, trustedDeviceRequestReviewedStrategy],
  [NOTIFICATION_EVENTS.seatChanged, seatChangedStrategy],
  [NOTIFICATION_EVENTS.userDeleted, announce((context) => context.handleUserDeletedEvent())],
  [NOTIFICATION_EVENTS.userDisabled, announce((context) => context.handleUserDisabledEvent())],
]);

/** Creates a strategy from one handler. `run` returns undefined if the context lacks that handler. */
function delegate(options: {
  run: (context: StrategyContext, event: NotificationEvent) => Promise<boolean> | undefined;
  failed: string;
  unavailable?: string;
}): NotificationStrategy {
  const { run, failed, unavailable = failed } = options;
  return {
    async handle(context, event) {
      const isDone = await run(context, event);
      if (isDone) return 'success';
      if (isDone === undefined) context.logger.warn(unavailable, { eventType: event.event_type });
      else context.logger.warn(failed, describe(event));
      return 'failed';
    },
  };
}

/** Creates a strategy for an event that is never delivered again. */
function announce(run: (context: StrategyContext) => Promise<void>): NotificationStrategy {
  return { handle: (context) => run(context).then(() => 'success') };
}

function describe(event: NotificationEvent): object {
  return { eventType: event.event_type, changedAt: event.changed_at };
}
