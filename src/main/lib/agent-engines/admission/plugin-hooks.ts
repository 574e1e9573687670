import type { RuntimeHook } from '#main/lib/extensions/plugin-runtime/snapshot.ts';
import type { ContributionReceipt } from '#main/lib/extensions/plugin-runtime/strategies/launch-plan.ts';
import { CodedError } from '#shared/errors.ts';
import type { EngineId } from '../events/engine-session.ts';

const PLUGIN_HOOK_COMPATIBILITY_ENV = 'NUVIKWORK_PLUGIN_HOOK_COMPATIBILITY';
const MANAGED_PLUGIN_HOOK_COMPATIBILITY = 'managed-hooks-v1';

/** The fields of a launch plan that the check needs. */
export interface PluginLaunchPlan {
  harness: EngineId;
  receipts: readonly Pick<
    ContributionReceipt,
    'pluginId' | 'componentId' | 'contribution' | 'state'
  >[];
  snapshot: {
    hooks: readonly Pick<RuntimeHook, 'pluginId' | 'hookId' | 'event' | 'handlerType'>[];
  };
}

class PluginHookRuntimeCompatibilityError extends CodedError {
  readonly harness: EngineId;
  readonly capabilityStatus: 'missing' | 'unsupported';

  constructor(harness: EngineId, status: 'missing' | 'unsupported') {
    super('PLUGIN_HOOK_RUNTIME_COMPATIBILITY_UNSUPPORTED', {
      message: `The selected ${harness} runtime requires plugin Hook compatibility ${MANAGED_PLUGIN_HOOK_COMPATIBILITY}; its artifact declaration is ${status}.`,
    });
    this.harness = harness;
    this.capabilityStatus = status;
  }
}

/** Throws if the plan has tool hooks and the engine's build does not declare that it can run them. */
export function assertManagedPluginHookRuntimeCompatibility(
  plan: PluginLaunchPlan | undefined,
  resolveLaunchConfig: (harness: EngineId) => { env?: Record<string, string | undefined> },
): void {
  if (!plan || plan.harness === 'dovri-cli' || !hasAdaptedToolHook(plan)) return;
  const declared = resolveLaunchConfig(plan.harness).env?.[PLUGIN_HOOK_COMPATIBILITY_ENV];
  if (declared === MANAGED_PLUGIN_HOOK_COMPATIBILITY) return;
  throw new PluginHookRuntimeCompatibilityError(plan.harness, declared ? 'unsupported' : 'missing');
}

function hasAdaptedToolHook({ receipts, snapshot }: PluginLaunchPlan): boolean {
  const adapted = receipts.filter(
    ({ contribution, state }) => contribution === 'hooks' && state === 'adapted',
  );
  return snapshot.hooks.some(
    ({ pluginId, hookId, event, handlerType }) =>
      ['PreToolUse', 'PostToolUse'].includes(event) &&
      ['command', 'http'].includes(handlerType) &&
      adapted.some((receipt) => receipt.pluginId === pluginId && receipt.componentId === hookId),
  );
}
