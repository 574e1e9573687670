import type { DeliveryGuard, TrackingEvent, TrackingTransport } from '../tracking-transport.ts';
import type { StandardAudit } from './standard-audit.ts';

/** Sends events to analytics, and those that the organisation requires to its audit log as well. */
export function createStandardCompositeTransport(
  analytics: TrackingTransport,
  audit: Pick<StandardAudit, 'trackStandardAudit' | 'flush'>,
): TrackingTransport {
  return {
    id: 'standardComposite',
    init: () => analytics.init(),
    track(event: TrackingEvent) {
      audit.trackStandardAudit(event);
      analytics.track(event);
    },
    async trackImmediate(event: TrackingEvent, guard?: DeliveryGuard) {
      if (guard?.() !== false) audit.trackStandardAudit(event);
      return analytics.trackImmediate(event, guard);
    },
    trackWebMirror: async (event) => (await analytics.trackWebMirror?.(event)) ?? false,
    scopeKey: () => analytics.scopeKey?.() ?? analytics.id,
    nativeCrashTrackingConfig: () => analytics.nativeCrashTrackingConfig?.(),
    async flush() {
      await Promise.all([analytics.flush(), audit.flush()]);
    },
    async shutdown() {
      await Promise.all([analytics.shutdown(), audit.flush()]);
    },
  };
}
