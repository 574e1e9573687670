import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type TrackingService, trackingService } from '#main/lib/observability/tracking-service.ts';
import {
  getActiveTrackingTransport,
  onTrackingTransportChange,
} from '#main/lib/observability/tracking-transport.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { buildValues } from '#shared/build-values.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import {
  CLIENT_HEALTH_EVENTS,
  type ClientHealthScene,
} from '#shared/tracking-events/client-health.ts';
import {
  ClientHealthService,
  observationPeriodMs,
  postLoginDelayMs,
} from './client-health-service.ts';
import { setCrashTrackingConfig } from './crash-tracking.ts';
import { collectProcessMemory, type MemorySummary } from './process-memory.ts';

interface ReporterDeps {
  tracking: Pick<TrackingService, 'track' | 'trackImmediate'>;
  collectMemory: () => Promise<MemorySummary>;
  log: CategoryLogger;
}

/** Sends the events about the application's own health. */
export class ClientHealthReporter {
  readonly #deps: ReporterDeps;

  constructor(deps: ReporterDeps) {
    this.#deps = deps;
  }

  /** Reports that the application works on the day. Returns whether the tracking service accepted the event. */
  async reportDailyOnline(statDate: string): Promise<boolean> {
    const { tracking, log } = this.#deps;
    const event = {
      ...createEvent(CLIENT_HEALTH_EVENTS.STABILITY),
      status: 'normal',
      stat_date: statDate,
    };
    log.info('Client health event triggered', event);
    const accepted = await tracking.trackImmediate(event);
    const { event_type, event_id } = event;
    log.info('Client health online submission', {
      event_type,
      event_id,
      stat_date: statDate,
      accepted,
    });
    return accepted;
  }

  async reportMemorySnapshot(scene: ClientHealthScene): Promise<void> {
    const { tracking, collectMemory, log } = this.#deps;
    const event = createEvent(CLIENT_HEALTH_EVENTS.MEMORY[scene]);
    const { event_type, event_id } = event;
    log.info('Client health event triggered', { ...event, scene });
    const startedAt = performance.now();
    const summary = await collectMemory().catch((): MemorySummary => ({
      collection_status: 'failed',
    }));
    const duration_ms = Math.round(performance.now() - startedAt);
    log.info('Client health memory collected', {
      event_type,
      event_id,
      scene,
      duration_ms,
      ...summary,
    });
    tracking.track({ ...event, ...summary });
  }
}

function createEvent(eventType: string) {
  return {
    event_type: eventType,
    event_id: randomUUID(),
    timestamp: Date.now(),
    version: getApplicationVersion(),
    platform: process.platform,
    arch: process.arch,
  };
}

/** The last day that was reported, since the application can start several times a day. */
const reportedDaySetting = defineSetting({
  key: 'internal:client-health-reported-day',
  schema: z.string(),
  default: '',
  scope: 'device',
});

type Accounts = Pick<AuthManager, 'getUser' | 'onAuthLoginCompleted' | 'onAuthContextCleared'>;

/** Watches the application's health. `loginCompletedAt` is the time of a sign-in that was complete before. */
export function startClientHealth(
  auth: Accounts,
  loginCompletedAt?: number,
  { isPackaged = buildValues.isPackaged, log = createCategoryLogger('ClientHealth') } = {},
): { dispose: Dispose } {
  if (!isPackaged) return { dispose() {} };
  const reporter = new ClientHealthReporter({
    tracking: trackingService,
    collectMemory: collectProcessMemory,
    log,
  });
  const service = new ClientHealthService({
    async reportOnline(day) {
      if (getSetting(reportedDaySetting) === day) return true;
      const isAccepted = await reporter.reportDailyOnline(day);
      if (isAccepted) setSetting(reportedDaySetting, day);
      return isAccepted;
    },
    reportMemory: (scene) => reporter.reportMemorySnapshot(scene),
    onError(error) {
      log.warn('Client health observation failed', { error: errorMessage(error) });
    },
  });
  const subscriptions = [
    // The window shows the sign-in page as soon as nobody is signed in.
    auth.onAuthContextCleared(() => service.onLoginPageShown()),
    auth.onAuthLoginCompleted(() => service.onLoginCompleted()),
    onTrackingTransportChange(applyCrashTracking),
    AppProfile.onRuntimeChange(applyCrashTracking),
  ];
  applyCrashTracking();
  service.start();
  log.info('Client health observation started', {
    period_ms: observationPeriodMs,
    post_login_delay_ms: postLoginDelayMs,
  });
  if (loginCompletedAt !== undefined) service.onLoginCompleted(loginCompletedAt);
  else if (!auth.getUser()) service.onLoginPageShown();
  return {
    dispose() {
      service.dispose();
      disposeAll(subscriptions);
      setCrashTrackingConfig(null);
    },
  };
}

function applyCrashTracking(): void {
  try {
    setCrashTrackingConfig(getActiveTrackingTransport().nativeCrashTrackingConfig?.() ?? null);
  } catch {
    setCrashTrackingConfig(null);
  }
}
