import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import { registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';

const ARTIFACT_METRICS_GATE_KEY = 'artifact-metrics.enabled';
const isEnabledByDefault = true;

export interface ArtifactMetricsGate {
  enabled: boolean;
  userId: string;
  orgId: string;
  /** Increases with every change of the gate's state. */
  revision: number;
}

const state: { scope?: FeatureScope; configured?: boolean; revision: number } = { revision: 0 };

export function registerArtifactMetricsFeature(scope: FeatureScope | undefined): void {
  const reset = (next: FeatureScope | undefined): void => {
    Object.assign(state, { scope: next, configured: undefined, revision: state.revision + 1 });
  };
  const accept = (value: unknown): void => {
    const configured = value === null ? undefined : value === true;
    if (state.scope !== scope || !scope?.isCurrent() || configured === state.configured) return;
    state.configured = configured;
    state.revision += 1;
  };
  reset(scope);
  registerFeatureGate({
    key: ARTIFACT_METRICS_GATE_KEY,
    dispatchDeletedAsNull: true,
    requireConfirmedInitialResponse: true,
    onChange: accept,
    onFetchRecovered: accept,
    onReset: () => {
      if (state.scope === scope) reset(undefined);
    },
  });
}

/** Returns the gate for the committed account. It is closed while it is registered for another. */
export function getArtifactMetricsGate(): ArtifactMetricsGate {
  const { scope, configured = isEnabledByDefault, revision } = state;
  try {
    const account = getAuthManagerV2().getCommittedAuthContextSnapshot();
    const userId = account?.accountId ?? '';
    const orgId = account?.orgId ?? '';
    const applies =
      !scope || (scope.isCurrent() && scope.userId === userId && (scope.orgId ?? '') === orgId);
    return { enabled: userId !== '' && applies && configured, userId, orgId, revision };
  } catch {
    return { enabled: false, userId: '', orgId: '', revision };
  }
}
