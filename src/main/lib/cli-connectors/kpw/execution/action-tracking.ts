import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import type { CommandLineToolAction } from '#shared/cli-connectors/command-line-tool.ts';
import { errorName } from '#shared/errors.ts';
import { KPW_EVENTS } from '#shared/tracking-events/connectors.ts';
import { getKpwTrackingIdentityFields } from './call-tracking.ts';

interface ActionEvents {
  begun?: string;
  done?: string;
  failed?: string;
}

const eventsOf: Partial<Record<CommandLineToolAction, ActionEvents>> = {
  install: { done: KPW_EVENTS.DETAIL_INSTALL },
  remove: { done: KPW_EVENTS.UNINSTALL_SUCCESS },
  enable: {
    begun: KPW_EVENTS.ENABLE_START,
    done: KPW_EVENTS.ENABLE_SUCCESS,
    failed: KPW_EVENTS.ENABLE_FAILED,
  },
  disable: { done: KPW_EVENTS.DISABLE },
  'sign-in': {
    begun: KPW_EVENTS.AUTH_START,
    done: KPW_EVENTS.AUTH_SUCCESS,
    failed: KPW_EVENTS.AUTH_FAILED,
  },
  'sign-out': { done: KPW_EVENTS.LOGOUT },
};

/** Carries out what the user does with the tool, and records it for the usage analysis. */
export async function trackKpwAction(
  action: CommandLineToolAction,
  run: () => Promise<void>,
  track: (event: TrackingEvent) => void = (event) => trackingService.track(event),
): Promise<void> {
  const { begun, done, failed } = eventsOf[action] ?? {};
  const report = (eventType: string | undefined): void => {
    if (eventType) track({ event_type: eventType, ...getKpwTrackingIdentityFields() });
  };
  report(begun);
  try {
    await run();
  } catch (error) {
    // A sign-in that the user cancels has not failed.
    if (errorName(error) !== 'AbortError') report(failed);
    throw error;
  }
  report(done);
}

/** Fetches the organisation's credential, which needs no sign-in, and records it for the usage analysis. */
export async function trackKpwSilentAuth<Result>(
  fetchCredential: () => Promise<Result>,
  track: (event: TrackingEvent) => void = (event) => trackingService.track(event),
): Promise<Result> {
  const startedAt = Date.now();
  const report = (eventType: string, more: object = {}): void =>
    track({ event_type: eventType, ...getKpwTrackingIdentityFields(), ...more });
  report(KPW_EVENTS.SILENT_AUTH_START);
  let result = 'failure';
  try {
    const credential = await fetchCredential();
    result = 'success';
    return credential;
  } finally {
    report(KPW_EVENTS.SILENT_AUTH_FINISH, { result, duration_ms: Date.now() - startedAt });
  }
}
