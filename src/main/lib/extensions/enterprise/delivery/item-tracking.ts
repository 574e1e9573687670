import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { ENTERPRISE_DELIVERY_EVENTS } from '#shared/tracking-events/enterprise-delivery.ts';
import type { ItemResult } from './convergence.ts';

interface Deps {
  tracking: Pick<TrackingService, 'trackImmediate'>;
  isPremiumEdition: () => boolean;
}

/** Reports the outcome of one step. Names leave the computer only in the organisation's own edition. */
export function trackItemResult(result: ItemResult, { tracking, isPremiumEdition }: Deps): void {
  const { success, action, resourceType, resourceId, resourceName = '', reason } = result;
  const { AUTO_INSTALL_SUCCESS, AUTO_INSTALL_FAILED } = ENTERPRISE_DELIVERY_EVENTS;
  const event = {
    event_type: success ? AUTO_INSTALL_SUCCESS : AUTO_INSTALL_FAILED,
    resource_type: resourceType,
    resource_id: resourceId,
    action,
    ...(isPremiumEdition() && { resource_name: resourceName }),
    ...(!success && { result: 'failure', reason: reason ?? 'unknown' }),
  };
  // A lost report must not fail the installation.
  tracking.trackImmediate(event).catch(() => {});
}
