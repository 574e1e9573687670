import type { ImChannelPolicy } from '#main/lib/remote-config/client-config/adapters/im-channel.ts';
import type { ModuleState } from '#main/lib/remote-config/client-config/adapter-registry.ts';
import { listDeniedChannels, policyChannelIds } from './policy-channel-types.ts';
import type { PolicyState } from './service-policy.ts';

export interface EnterprisePolicyState extends PolicyState {
  /** Channels whose policy cannot be determined although the others' can. */
  unavailableChannels?: readonly string[];
}

/** Returns what the organisation's settings say about chat platforms. Personal accounts have no such settings. */
export function readEnterprisePolicy(
  state: ModuleState<ImChannelPolicy | null> | undefined,
): EnterprisePolicyState {
  if (!state || state.phase === 'not-applicable') {
    return { ready: true, status: 'allowed', deniedChannels: [] };
  }
  if (state.value === undefined || state.phase === 'unavailable') {
    const ready = state.phase !== 'loading';
    return { ready, status: 'unavailable', deniedChannels: policyChannelIds };
  }
  const deniedChannels = listDeniedChannels(state.value?.policies ?? []);
  const status = deniedChannels.length > 0 ? 'denied' : 'allowed';
  return { ready: true, status, deniedChannels };
}
