import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import { registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import { Gate } from '#main/lib/config/gates/gate.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import {
  getHttpdnsAccountPolicyKeeper,
  type HttpdnsAccountPolicyKeeper,
  parseRemoteValue,
} from '#main/lib/network/httpdns/account-policy.ts';
import {
  applyTlsStrictVerification,
  isTlsStrictVerificationEnabled,
} from '#main/lib/network/tls-trust.ts';

const log = createCategoryLogger('FeatureGates');

const TLS_STRICT_VERIFICATION_KEY = 'tls.strict-verification.enabled';

/** Records what the rollout requests. Certificates are always verified, and this gate cannot change that. */
export function registerTlsStrictVerificationFeature(scope: FeatureScope | undefined): void {
  const gate = new Gate({
    key: TLS_STRICT_VERIFICATION_KEY,
    defaultValue: false,
    rule: exactlyTrue,
  });
  gate.onChange((requested) => {
    if (!scope?.isCurrent()) return;
    applyTlsStrictVerification();
    const data = { requested, enabled: isTlsStrictVerificationEnabled() };
    log.info('TLS verification rollout updated for subsequent connections', data);
  });
  gate.register(scope);
}

/** Lets the service choose the HTTP-DNS account for the signed-in identity. */
export function registerHttpdnsAccountFeature(
  scope: FeatureScope | undefined,
  keeper: Pick<HttpdnsAccountPolicyKeeper, 'setRemoteDecision'> = getHttpdnsAccountPolicyKeeper(),
): void {
  if (!scope) return;
  let decision: Parameters<typeof keeper.setRemoteDecision>[0];
  registerFeatureGate({
    key: 'httpdns.account',
    remoteOnly: true,
    dispatchDeletedAsNull: true,
    requireConfirmedInitialResponse: true,
    onChange: (raw) => {
      const value = parseRemoteValue(raw);
      const isInvalid = raw !== null && !value;
      if (isInvalid || (!value && !decision)) return;
      decision = {
        value,
        decisionReason: value ? 'remote_value' : 'remote_absent',
        status: 'confirmed',
        receivedAtMs: Date.now(),
        isScopeCurrent: scope.isCurrent,
      };
      keeper.setRemoteDecision(decision);
    },
    // The keeper then finds that the decision's scope has ended.
    onReset: () => decision && keeper.setRemoteDecision(decision),
  });
}
