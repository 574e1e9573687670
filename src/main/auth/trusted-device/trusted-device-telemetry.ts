import type { TrustedDeviceInfo } from '#main/lib/device/trusted-device-info.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AUTH_EVENTS } from '#shared/tracking-events/auth.ts';
import type { TrustedDeviceRequestContext } from './request-context.ts';

interface TrustedDeviceTelemetryDeps {
  accountId: () => string | undefined;
  collectDeviceInfo: () => Promise<TrustedDeviceInfo>;
  tracking: Pick<TrackingService, 'trackImmediate'>;
  log: CategoryLogger;
}

/** Records each step of a device's approval. No method rejects. */
export class TrustedDeviceTelemetry {
  readonly #deps: TrustedDeviceTelemetryDeps;

  constructor(deps: TrustedDeviceTelemetryDeps) {
    this.#deps = deps;
  }

  trackSubmitSuccess(device: TrustedDeviceInfo, requestStatus: string): Promise<void> {
    return this.#track('Trusted device request tracking failed (non-fatal)', {
      event_type: AUTH_EVENTS.TRUSTED_DEVICE_REQUEST,
      ...device,
      request_status: requestStatus,
    });
  }

  trackSubmitFailure(device: TrustedDeviceInfo, errorCode: string): Promise<void> {
    return this.#track('Trusted device request failure tracking failed (non-fatal)', {
      event_type: AUTH_EVENTS.TRUSTED_DEVICE_REQUEST_FAILED,
      ...device,
      error_code: errorCode,
    });
  }

  async trackTrustedDeviceDenied(context: TrustedDeviceRequestContext, reason: string) {
    if (!context.isCurrent()) return;
    const device = await this.#deps.collectDeviceInfo();
    if (!context.isCurrent()) return;
    await this.#track('Trusted device denied tracking failed (non-fatal)', {
      event_type: AUTH_EVENTS.TRUSTED_DEVICE_DENIED_LOGOUT,
      ...device,
      reason,
    });
  }

  async #track(warning: string, event: { event_type: string; [field: string]: unknown }) {
    const { tracking, accountId, log } = this.#deps;
    try {
      await tracking.trackImmediate({ ...event, user_id: accountId() ?? '' });
    } catch (error) {
      log.warn(warning, { error: errorMessage(error) });
    }
  }
}
