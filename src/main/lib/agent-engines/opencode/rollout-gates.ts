import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import { Gate } from '#main/lib/config/gates/gate.ts';
import { addGateFeature } from '#main/lib/config/gates/gate-registry.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const HARNESS_OC_IMAGE_UPLOAD_ENABLE_KEY = 'harness.opencode.image-upload.enabled';
const OPENCODE_RESIDENT_ACP_FEATURE_KEY = 'harness.opencode.resident-acp.enabled';

export const openCodeImageUploadGate = new Gate({
  key: HARNESS_OC_IMAGE_UPLOAD_ENABLE_KEY,
  defaultValue: false,
  rule: exactlyTrue,
});

export const openCodeResidentAcpGate = new Gate({
  key: OPENCODE_RESIDENT_ACP_FEATURE_KEY,
  defaultValue: false,
  rule: exactlyTrue,
  remoteOnly: true,
});

function registerOpenCodeImageUploadFeature(scope: FeatureScope | undefined): void {
  openCodeImageUploadGate.register(scope);
}

function registerOpenCodeResidentAcpFeature(scope: FeatureScope | undefined): void {
  openCodeResidentAcpGate.register(scope);
}

/** Binds both gates to the signed-in identity. When residence ends, idle processes stop and busy ones finish. */
export function followOpenCodeRollout(log: CategoryLogger): Dispose {
  const apply = async (enabled: boolean): Promise<void> => {
    const pool = (await import('../acp/resident-pool.ts')).getResidentAcpPool();
    if (!enabled) pool.stopIdle();
    log.info('OpenCode resident ACP rollout updated', { enabled, ...pool.describe() });
  };
  const disposals = [
    openCodeResidentAcpGate.onChange((enabled) => {
      apply(enabled).catch((error: unknown) => {
        log.warn('Failed to apply the resident engine rollout', { errorName: errorName(error) });
      });
    }),
    addGateFeature(registerOpenCodeImageUploadFeature),
    addGateFeature(registerOpenCodeResidentAcpFeature),
  ];
  return () => disposeAll(disposals);
}
