import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import {
  type ImChannelPolicy,
  imChannelPolicySchema,
} from '#main/lib/remote-config/client-config/adapters/im-channel.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { PolicyStatus } from '#shared/im-channels/availability.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { listDeniedChannels, policyChannelIds } from './policy-channel-types.ts';

const IM_CHANNEL_CACHE_PREFIX = 'internal:im-channel-policy:';

const cachedPolicySchema = imChannelPolicySchema.extend({ cachedAt: z.number() });

export interface PolicyState {
  /** Whether the service has answered. */
  ready: boolean;
  status: PolicyStatus;
  deniedChannels: readonly string[];
}

export interface PolicyChangeOptions {
  /** "ifMissingOrNewer" keeps a cached policy that is as new. */
  writeCache?: boolean | 'ifMissingOrNewer';
  orgId: string | undefined;
  isCurrent: () => boolean;
}

interface Deps {
  now: () => number;
  log: CategoryLogger;
}

/** Holds the policy for chat platforms that the configuration service keeps for the user's organisation. */
export class ServiceImChannelPolicy {
  readonly #deps: Deps;
  readonly #changed = new Emitter<() => boolean>();
  /** Undefined until one is known. Null allows every channel. */
  #policy: ImChannelPolicy | null | undefined;
  #ready = false;

  /** Fires after each applied policy. The event tells whether it still applies. */
  readonly onApplied = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Applies a policy, or its absence. Does nothing if the organisation has changed. */
  readonly handleIMChannelPolicyChange = async (
    policy: ImChannelPolicy | null,
    { writeCache = true, orgId, isCurrent }: PolicyChangeOptions,
  ): Promise<void> => {
    if (!isCurrent()) return;
    this.#deps.log.info('handleIMChannelPolicyChange: received policy', {
      version: policy?.version,
      updatedAt: policy?.updatedAt,
      policies: policy?.policies.map(({ channelType, allowed }) => ({ channelType, allowed })),
      writeCache,
    });
    this.#policy = policy;
    this.#ready = true;
    this.#changed.emit(isCurrent);
    // This comes last: a full disk must not keep the policy from the running channels.
    if (writeCache && orgId && policy) this.#cache(orgId, policy, writeCache);
  };

  /** Starts over for an organisation, with its last known policy until the service answers. */
  restore(orgId: string | undefined): void {
    this.#policy = orgId ? (getSetting(cacheSetting(orgId)) ?? undefined) : undefined;
    this.#ready = false;
    this.#changed.emit(() => true);
  }

  getIMChannelPolicyState(): PolicyState {
    const status = computeStatus(this.#policy);
    const deniedChannels =
      status === 'unavailable'
        ? policyChannelIds
        : listDeniedChannels(this.#policy?.policies ?? []);
    return { ready: this.#ready, status, deniedChannels };
  }

  /** A channel goes on while no policy is known, because the service may be out of reach for long. */
  isDenied(channelId: string): boolean {
    return listDeniedChannels(this.#policy?.policies ?? []).includes(channelId);
  }

  #cache(orgId: string, policy: ImChannelPolicy, mode: true | 'ifMissingOrNewer'): void {
    const setting = cacheSetting(orgId);
    const cached = getSetting(setting);
    if (mode === 'ifMissingOrNewer' && cached && !isNewer(policy, cached)) return;
    setSetting(setting, { ...policy, cachedAt: this.#deps.now() });
  }
}

function cacheSetting(orgId: string) {
  return defineSetting({
    key: IM_CHANNEL_CACHE_PREFIX + orgId,
    schema: cachedPolicySchema.nullable(),
    default: null,
    scope: 'device',
  });
}

function isNewer(policy: ImChannelPolicy, cached: ImChannelPolicy): boolean {
  if (policy.version !== cached.version) return true;
  const [next, before] = [policy.updatedAt, cached.updatedAt];
  return typeof next === 'number' && typeof before === 'number' && before < next;
}

function computeStatus(policy: ImChannelPolicy | null | undefined): PolicyStatus {
  if (policy === undefined) return 'unavailable';
  return listDeniedChannels(policy?.policies ?? []).length > 0 ? 'denied' : 'allowed';
}
