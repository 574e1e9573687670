import { expect, test } from 'vitest';
import type { CapabilityState } from '#main/lib/device-sync/gateway/managed-device-policy.ts';
import type { StandardAuditChange } from '#main/lib/observability/audit/standard-audit.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { bindManagedDevicePolicyAudit } from './device-policy-audit.ts';

test('the organisation learns once what the policy of a computer says, while it requires that', () => {
  const audited = new Emitter<StandardAuditChange>();
  const policyChanged = new Emitter();
  const recorded: unknown[] = [];
  let isRequired = false;
  let state: CapabilityState = 'disabled';
  const stop = bindManagedDevicePolicyAudit({
    audit: {
      isStandardAuditKindEnabled: () => isRequired,
      onChange: audited.on,
      trackStandardAudit: ({ policy_state }) => void recorded.push(policy_state),
    },
    onPolicyChanged: policyChanged.on,
    readPolicy: () => state,
    log: silentLogger,
  });
  policyChanged.emit();
  expect(recorded).toEqual([]);
  isRequired = true;
  audited.emit('user_log-enabled');
  policyChanged.emit();
  state = 'released';
  policyChanged.emit();
  expect(recorded).toEqual(['disabled', 'released']);
  stop();
  state = 'invalid';
  policyChanged.emit();
  expect(recorded).toHaveLength(2);
});
