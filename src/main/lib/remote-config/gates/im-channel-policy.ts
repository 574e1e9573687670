import { registerConfigNamespace } from '#main/lib/config/gates/gate-registry.ts';
import { parseIfText } from '#main/lib/config/gates/value-rules.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type ImChannelPolicy,
  imChannelPolicySchema,
} from '../client-config/adapters/im-channel.ts';
import type { ConfigService } from '../service/config-service.ts';

const IM_CHANNEL_NAMESPACE = 'im-channel';
const IM_CHANNEL_POLICY_KEY = 'policy';

interface PolicyChangeOptions {
  writeCache?: false | 'ifMissingOrNewer';
  orgId: string | undefined;
  isCurrent: () => boolean;
}

interface ImChannelPolicyFeedDeps {
  service: Pick<ConfigService, 'getClientInstance'>;
  /** Caches the policy and reconciles the channels. Null allows every channel. */
  handleIMChannelPolicyChange: (
    policy: ImChannelPolicy | null,
    options: PolicyChangeOptions,
  ) => Promise<void>;
  isPremiumLoginSession: () => boolean;
  log: CategoryLogger;
}

/** Hands the organisation's policy for chat platforms to the feature that enforces it. */
export class ImChannelPolicyFeed {
  readonly #deps: ImChannelPolicyFeedDeps;

  constructor(deps: ImChannelPolicyFeedDeps) {
    this.#deps = deps;
  }

  /** Pass this to `addGateFeature`. */
  readonly register = (): void => {
    const { handleIMChannelPolicyChange, isPremiumLoginSession, log } = this.#deps;
    registerConfigNamespace({
      namespace: IM_CHANNEL_NAMESPACE,
      key: IM_CHANNEL_POLICY_KEY,
      remoteOnly: true,
      onChange: async (value, { orgId, isCurrent }) => {
        if (isPremiumLoginSession()) {
          log.info('im-channel: premium login session, ignoring Mirt policy push');
          return;
        }
        try {
          await handleIMChannelPolicyChange(parsePolicy(value), { orgId, isCurrent });
        } catch (error) {
          const data = { error: errorMessage(error) };
          log.error('im-channel: handleIMChannelPolicyChange (onChange) failed', data);
        }
      },
    });
  };

  /** Applies the policy of a confirmed response. Returns whether the caller's context is still current. */
  async applyConfirmedIMChannelPolicyForOrg(
    orgId: string,
    isCurrent = (): boolean => true,
  ): Promise<boolean> {
    const { handleIMChannelPolicyChange, log } = this.#deps;
    if (!isCurrent()) return false;
    const policy = this.#getIMChannelPolicyValue();
    if (policy) {
      log.info('im-channel: applying confirmed policy snapshot', { version: policy.version });
    } else {
      log.info('im-channel: confirmed response has no policy, marking allowed');
    }
    const writeCache = policy ? 'ifMissingOrNewer' : false;
    await handleIMChannelPolicyChange(policy, { writeCache, orgId, isCurrent });
    return isCurrent();
  }

  #getIMChannelPolicyValue(): ImChannelPolicy | null {
    const client = this.#deps.service.getClientInstance();
    return parsePolicy(client?.getValue(IM_CHANNEL_NAMESPACE, IM_CHANNEL_POLICY_KEY));
  }
}

/** Throws if the policy is malformed, because taking it for none would allow every channel. */
function parsePolicy(value: unknown): ImChannelPolicy | null {
  return value === undefined || value === null
    ? null
    : imChannelPolicySchema.parse(parseIfText(value));
}
