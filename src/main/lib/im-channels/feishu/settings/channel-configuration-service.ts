import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { AccessPolicy } from '#shared/im-channels/channels.ts';
import { IM_CHANNEL_EVENTS } from '#shared/tracking-events/im-channels.ts';
import { isMaskedSecret, maskSecret } from '../../framework/configuration/config-facet.ts';
import type { ChannelConfig } from '../../framework/plugins/channel-plugin.ts';
import type { FeishuBrand } from '../api/addresses.ts';
import { type FeishuConfig, readFeishuConfig } from '../channel-config.ts';

/** The settings as pages see them. The secret is masked. */
export type FeishuConfigView = Omit<FeishuConfig, 'messageType'> & { messageType?: string };

export interface FeishuConfigInput {
  enabled: boolean;
  appId: string;
  /** The masked secret leaves the stored one unchanged. */
  appSecret: string;
  accessPolicy: AccessPolicy;
  botName?: string;
}

interface Deps {
  channelManager: {
    getConfig(channelId: string): ChannelConfig | undefined;
    saveConfig(channelId: string, config: ChannelConfig): Promise<void>;
    saveConfigOnly(channelId: string, config: ChannelConfig): Promise<void>;
  };
  /**
   * Returns the identity that owns the settings, or undefined where all accounts share them. An identity's channel
   * restarts with every change.
   */
  captureOwner: () => LocalIdentityScope | undefined;
}

/** Reads and stores the settings of the Feishu and Lark channels. */
export class FeishuChannelConfigurationService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getConfig(channelId: FeishuBrand): FeishuConfigView | null {
    const stored = this.#deps.channelManager.getConfig(channelId);
    if (!stored) return null;
    const { messageType, appSecret, ...config } = readFeishuConfig(stored);
    return {
      ...config,
      appSecret: maskSecret(appSecret),
      ...(channelId === 'lark' && { messageType }),
    };
  }

  /** Throws `FEISHU_SECRET_MISSING` if a masked secret stands for none that is stored. */
  async save(
    channelId: FeishuBrand,
    input: FeishuConfigInput,
    authMethod: 'manual' | 'qr' = 'manual',
  ): Promise<{ success: true }> {
    const { channelManager, captureOwner } = this.#deps;
    const event = { channel_id: channelId, auth_method: authMethod };
    const stored = channelManager.getConfig(channelId);
    try {
      // Earlier versions had these two in place of the access policy.
      const { dmPolicy: _dmPolicy, allowFrom: _allowFrom, ...kept } = stored ?? {};
      const appSecret = isMaskedSecret(input.appSecret) ? stored?.appSecret : input.appSecret;
      // The settings were deleted, or cannot be decrypted at the moment. The mask must not replace the secret.
      if (!appSecret) throw new CodedError('FEISHU_SECRET_MISSING');
      const config = { ...kept, ...input, appSecret, messageType: 'card' };
      const isSameConnection =
        stored !== undefined &&
        stored.appId === config.appId &&
        stored.appSecret === appSecret &&
        stored.enabled === config.enabled;
      if (isSameConnection && !captureOwner()) {
        await channelManager.saveConfigOnly(channelId, config);
      } else {
        await channelManager.saveConfig(channelId, config);
      }
    } catch (error) {
      trackingService.track({
        ...event,
        event_type: IM_CHANNEL_EVENTS.CONFIG_SAVE_FAILED,
        error: errorMessage(error),
      });
      throw error;
    }
    trackingService.track({
      ...event,
      event_type: IM_CHANNEL_EVENTS.CONFIG_SAVE_SUCCESS,
      has_existing_config: stored !== undefined,
    });
    return { success: true };
  }
}
