import {
  type CapabilityState,
  readDevicePolicy,
} from '#main/lib/device-sync/gateway/managed-device-policy.ts';
import type { StandardAudit } from '#main/lib/observability/audit/standard-audit.ts';
import type { Listen } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { SECURITY_EVENTS } from '#shared/tracking-events/security.ts';

interface Deps {
  audit: Pick<StandardAudit, 'isStandardAuditKindEnabled' | 'onChange' | 'trackStandardAudit'>;
  /** Fires when the policy may have changed. */
  onPolicyChanged: Listen;
  readPolicy?: () => CapabilityState;
  log: Pick<CategoryLogger, 'info'>;
}

/**
 * Records what the policy of this computer says about remote control, as long as the organisation requires a log of what
 * its members do. Each state is recorded once.
 */
export function bindManagedDevicePolicyAudit({
  audit,
  onPolicyChanged,
  readPolicy = () => readDevicePolicy('remote-control'),
  log,
}: Deps): Dispose {
  let recorded: CapabilityState | undefined;
  const observe = (): void => {
    const isRequired = audit.isStandardAuditKindEnabled('user_log');
    const state = isRequired ? readPolicy() : undefined;
    if (state !== undefined && state !== recorded) {
      log.info('Local remote-control policy observed', { state });
      audit.trackStandardAudit({
        event_type: SECURITY_EVENTS.REMOTE_CONTROL_POLICY_OBSERVED,
        policy_state: state,
      });
    }
    recorded = state;
  };
  const stops = [audit.onChange(observe), onPolicyChanged(observe)];
  observe();
  return () => disposeAll(stops);
}
