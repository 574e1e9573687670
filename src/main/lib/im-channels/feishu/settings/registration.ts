import { getApplicationVersion } from '#main/lib/config/release.ts';
import { t } from '#main/lib/desktop/language.ts';
import type { AccessPolicy } from '#shared/im-channels/channels.ts';
import type { ChannelRegistrations } from '../../framework/configuration/registrations.ts';
import type { FeishuBrand } from '../api/addresses.ts';
import type { FeishuChannelConfigurationService } from './channel-configuration-service.ts';
import type { FeishuRegistrationClient, RegistrationAnswer } from './registration-client.ts';

export interface FeishuRegistrationState {
  /** On "confirmed", the channel is set up. */
  status: 'waiting' | 'confirmed' | 'expired' | 'denied';
  /** In seconds. Present if the service wants to be asked less often. */
  pollInterval?: number;
  /** Why the registration was denied, ready to be shown. */
  error?: string;
}

interface Deps {
  client: FeishuRegistrationClient;
  settings: Pick<FeishuChannelConfigurationService, 'save'>;
  registrations: Pick<
    ChannelRegistrations,
    'beginIdentityChannelRegistration' | 'acquireIdentityChannelRegistration'
  >;
}

const defaultPollInterval = 5;
const slowPollInterval = 10;
const defaultLifetime = 600;

/** Sets a channel up for a user who scans a code. The new application's secret never reaches a page. */
export class FeishuRegistration {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the address that the code leads to. Both brands begin at the same service. */
  async start(channelId: FeishuBrand): Promise<{
    verificationUrl: string;
    deviceCode: string;
    /** In seconds, like `expireIn`. */
    pollInterval: number;
    expireIn: number;
  }> {
    const { client, registrations } = this.#deps;
    const registration = registrations.beginIdentityChannelRegistration(channelId);
    const { supported_auth_methods: methods } = await client.feishuRegistrationInit('feishu');
    if (!methods.includes('client_secret')) {
      throw new Error(t('channels.feishu.error.registrationUnavailable'));
    }
    const begun = await client.feishuRegistrationBegin('feishu');
    const verificationUrl = new URL(begun.verification_uri_complete);
    verificationUrl.searchParams.set('from', 'nuvikwork');
    verificationUrl.searchParams.set('lpv', getApplicationVersion());
    const { device_code: deviceCode, interval: pollInterval = defaultPollInterval } = begun;
    const expireIn = begun.expire_in ?? begun.expires_in ?? defaultLifetime;
    registration.register(deviceCode, expireIn);
    return { verificationUrl: verificationUrl.href, deviceCode, pollInterval, expireIn };
  }

  /** Stores the application once the user has confirmed, and starts the channel. */
  async poll(
    channelId: FeishuBrand,
    deviceCode: string,
    accessPolicy: AccessPolicy,
  ): Promise<FeishuRegistrationState> {
    const { registrations, settings } = this.#deps;
    const registration = registrations.acquireIdentityChannelRegistration(channelId, deviceCode);
    try {
      const answer = await this.#ask(channelId, deviceCode);
      registration.check();
      const { client_id: appId, client_secret: appSecret, error } = answer;
      if (appId && appSecret) {
        registration.consume();
        const config = { enabled: true, appId, appSecret, accessPolicy };
        await settings.save(channelId, config, 'qr');
        return { status: 'confirmed' };
      }
      if (error === 'expired_token') return { status: 'expired' };
      if (error === 'slow_down') return { status: 'waiting', pollInterval: slowPollInterval };
      if (error && error !== 'authorization_pending') return { status: 'denied' };
      if (answer.user_info?.tenant_brand === 'lark' && channelId === 'feishu') {
        return { status: 'denied', error: t('channels.feishu.error.larkAccount') };
      }
      return { status: 'waiting' };
    } finally {
      registration.release();
    }
  }

  /** An account of Lark gets its secret from Lark's own service. */
  async #ask(channelId: FeishuBrand, deviceCode: string): Promise<RegistrationAnswer> {
    const { feishuRegistrationPoll } = this.#deps.client;
    const answer = await feishuRegistrationPoll(deviceCode, 'feishu');
    const isLarkAccount = answer.user_info?.tenant_brand === 'lark';
    const isIncomplete = !answer.client_secret;
    return channelId === 'lark' && isLarkAccount && isIncomplete
      ? feishuRegistrationPoll(deviceCode, 'lark')
      : answer;
  }
}
