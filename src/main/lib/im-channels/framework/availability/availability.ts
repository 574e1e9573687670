import { CodedError } from '#shared/errors.ts';
import {
  ALWAYS_HIDDEN_IM_PLATFORMS,
  getHiddenImPlatforms,
  type HiddenChannelRules,
  type HiddenPlatformRules,
  REMOTE_GATED_IM_PLATFORMS,
  resolveHiddenImChannels,
} from '#shared/im-channels/hidden-platforms.ts';
import type { ChannelAvailability, UnavailableReason } from '#shared/im-channels/availability.ts';
import type { EnterprisePolicyState } from './enterprise-policy.ts';
import { policyChannelIds } from './policy-channel-types.ts';
import type { PolicyState } from './service-policy.ts';

interface Deps {
  servicePolicy: { getIMChannelPolicyState(): PolicyState; isDenied(channelId: string): boolean };
  getEnterprisePolicy: () => EnterprisePolicyState;
  /** The switch with which an organisation sees every platform. */
  areAllChannelsEnabled: () => boolean;
  getRules: (
    orgId: string | null | undefined,
  ) => Omit<HiddenChannelRules, 'forceShowAll' | 'remoteVisiblePlatforms'>;
  getOrganizationId: () => string | null | undefined;
  isRemoteGateOpen: (channelId: string) => boolean;
}

/** Tells which chat platforms the signed-in user can see and use. */
export class ImChannelAvailability {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the platforms that members of the organisation do not see. */
  getHiddenImPlatformsForProduction(
    orgId: string | null | undefined,
    options: Pick<HiddenPlatformRules, 'forceShowAll' | 'remoteVisiblePlatforms'> = {},
  ): Set<string> {
    return getHiddenImPlatforms({ ...this.#deps.getRules(orgId), ...options });
  }

  /** Returns the platforms that the signed-in user does not see. */
  getHiddenChannels(): Set<string> {
    const { areAllChannelsEnabled, getRules, getOrganizationId, isRemoteGateOpen } = this.#deps;
    return resolveHiddenImChannels({
      ...getRules(getOrganizationId()),
      forceShowAll: areAllChannelsEnabled(),
      remoteVisiblePlatforms: REMOTE_GATED_IM_PLATFORMS.filter(isRemoteGateOpen),
    });
  }

  getIMChannelAvailabilityState(): ChannelAvailability {
    if (this.#deps.areAllChannelsEnabled()) {
      return {
        ready: true,
        status: 'allowed',
        deniedChannels: [],
        mirtPolicyReady: true,
        mirtPolicyStatus: 'allowed',
        mirtDeniedChannels: [],
        enterprisePolicyStatus: 'allowed',
        enterpriseDeniedChannels: [],
      };
    }
    const service = this.#deps.servicePolicy.getIMChannelPolicyState();
    const enterprise = this.#deps.getEnterprisePolicy();
    const enterpriseDeniedChannels = enterprise.deniedChannels.filter(
      (id) => enterprise.status !== 'unavailable' || this.#isUnhidden(id),
    );
    const deniedChannels = [...new Set([...service.deniedChannels, ...enterpriseDeniedChannels])];
    const isUnavailable = !service.ready || service.status === 'unavailable';
    const { unavailableChannels } = enterprise;
    return {
      ready: service.ready,
      status: isUnavailable ? 'unavailable' : deniedChannels.length > 0 ? 'denied' : 'allowed',
      deniedChannels,
      mirtPolicyReady: service.ready,
      mirtPolicyStatus: service.status,
      mirtDeniedChannels: [...service.deniedChannels],
      enterprisePolicyStatus: enterprise.status,
      enterpriseDeniedChannels,
      ...(unavailableChannels && { enterpriseUnavailableChannels: [...unavailableChannels] }),
    };
  }

  /** Returns why the organisation keeps the channel from running, if it does. */
  getIMChannelUnavailableReason(channelId: string): UnavailableReason | undefined {
    const { areAllChannelsEnabled, servicePolicy, getEnterprisePolicy } = this.#deps;
    if (areAllChannelsEnabled()) return undefined;
    if (servicePolicy.isDenied(channelId)) return 'organization-disabled';
    const { ready, status, deniedChannels, unavailableChannels } = getEnterprisePolicy();
    if (unavailableChannels?.includes(channelId)) return 'enterprise-policy-unavailable';
    if (!ready || status === 'unavailable') {
      const isManaged = policyChannelIds.includes(channelId) && this.#isUnhidden(channelId);
      return isManaged ? 'enterprise-policy-unavailable' : undefined;
    }
    return deniedChannels.includes(channelId) ? 'enterprise-disabled' : undefined;
  }

  /** Throws if the product does not have the platform, or does not offer it to the signed-in user yet. */
  assertChannelOffered(channelId: string): void {
    const { getRules, getOrganizationId, areAllChannelsEnabled, isRemoteGateOpen } = this.#deps;
    const { isEnabled, unhiddenPlatforms } = getRules(getOrganizationId());
    if (!isEnabled(channelId)) throw new CodedError('IM_CHANNEL_FEATURE_DISABLED');
    if (areAllChannelsEnabled()) return;
    if (REMOTE_GATED_IM_PLATFORMS.some((id) => id === channelId)) {
      if (!isRemoteGateOpen(channelId)) throw new CodedError('MSTEAMS_FEATURE_DISABLED');
    } else if (ALWAYS_HIDDEN_IM_PLATFORMS.some((id) => id === channelId)) {
      const isReleased = unhiddenPlatforms.includes(channelId);
      if (!isReleased) throw new CodedError('IM_CHANNEL_FEATURE_DISABLED');
    }
  }

  #isUnhidden(channelId: string): boolean {
    const { getRules, getOrganizationId } = this.#deps;
    return getRules(getOrganizationId()).unhiddenPlatforms.includes(channelId);
  }
}
