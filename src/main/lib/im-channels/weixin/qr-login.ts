import { toDataURL } from 'qrcode';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { WeixinLoginStatus } from '#shared/im-channels/weixin-login.ts';
import type { ChannelRegistrations } from '../framework/configuration/registrations.ts';
import { RecentResults } from '../framework/platform-adapter/recent-results.ts';
import type { ChannelConfig } from '../framework/plugins/channel-plugin.ts';
import { getWeixinEndpoints } from './endpoints.ts';
import { IlinkClient } from './ilink/ilink-client.ts';
import type { QrStatus } from './ilink/ilink-records.ts';

interface Deps {
  client: Pick<IlinkClient, 'fetchQRCode' | 'pollQRStatus'>;
  configs: {
    getConfig(channelId: string): ChannelConfig | undefined;
    saveConfig(channelId: string, config: ChannelConfig): Promise<void>;
  };
  registrations: Pick<
    ChannelRegistrations,
    'acquireIdentityChannelRegistration' | 'beginIdentityChannelRegistration'
  >;
  apiBaseUrl: string;
}

const channelId = 'weixin';
/** The addresses that go on with logins which began elsewhere, by code. */
const redirects = new RecentResults<string>(20);
const codeLifetimeSeconds = 300;
const statuses: Readonly<Record<string, WeixinLoginStatus>> = {
  wait: 'waiting',
  scaned: 'scanned',
  scaned_but_redirect: 'scanned',
  confirmed: 'confirmed',
  /** The account was logged in here before. */
  binded_redirect: 'confirmed',
  expired: 'expired',
  need_verifycode: 'needVerifycode',
  verify_code_blocked: 'verifyBlocked',
};

/** Logs a WeChat account in by a code that the user scans, and stores it as the channel's account. */
export class WeixinQrLogin {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async start(): Promise<{ qrcode: string; qrImage: string }> {
    const { client, configs, registrations, apiBaseUrl } = this.#deps;
    const registration = registrations.beginIdentityChannelRegistration(channelId);
    const localTokenList = collectLocalWeixinBotTokens(configs.getConfig(channelId));
    const { qrcode, qrcode_img_content } = await client.fetchQRCode({ apiBaseUrl, localTokenList });
    const qrImage = await toQrImage(qrcode_img_content);
    registration.register(qrcode, codeLifetimeSeconds);
    return { qrcode, qrImage };
  }

  /** Waits for news of the login. Stores the account once the user has confirmed. */
  async poll(qrcode: string, verifyCode?: string): Promise<WeixinLoginStatus> {
    const { client, registrations, apiBaseUrl } = this.#deps;
    const login = registrations.acquireIdentityChannelRegistration(channelId, qrcode);
    try {
      const answer = await followLogin(client, apiBaseUrl, qrcode, verifyCode);
      login.check();
      const status = statuses[answer.status];
      if (!status) throw new Error(`Unknown status of the WeChat login: ${answer.status}`);
      if (status === 'confirmed') {
        login.consume();
        await this.#save(answer);
      }
      return status;
    } finally {
      login.release();
    }
  }

  async #save({ bot_token: botToken, baseurl: baseUrl }: QrStatus): Promise<void> {
    const { configs } = this.#deps;
    const stored = configs.getConfig(channelId);
    if (!botToken && !stored?.botToken) throw new Error('The WeChat login gave no token');
    const { baseUrl: _previous, ...kept } = stored ?? {};
    const account = botToken ? { ...kept, botToken, ...(baseUrl && { baseUrl }) } : stored;
    await configs.saveConfig(channelId, { ...account, enabled: true });
  }
}

async function followLogin(
  client: Deps['client'],
  baseUrl: string,
  qrcode: string,
  verifyCode?: string,
): Promise<QrStatus> {
  const answer = await client.pollQRStatus(redirects.get(qrcode) ?? baseUrl, qrcode, verifyCode);
  if (answer.redirect_host) redirects.set(qrcode, `https://${answer.redirect_host}`);
  return answer;
}

/** Creates the client for a login, outside a running channel. */
export function createLoginClient(): IlinkClient {
  return new IlinkClient({
    fetch: getNetworkRuntime().getFetch(),
    appVersion: getApplicationVersion(),
    log: createCategoryLogger('Channel:weixin'),
  });
}

/** Returns the tokens by which the service recognises an account that is logged in again. */
export function collectLocalWeixinBotTokens(config: ChannelConfig | undefined): string[] {
  const botToken = config?.botToken;
  return typeof botToken === 'string' && botToken.trim() ? [botToken.trim()] : [];
}

/** The service gives the text of the code, or else an image in base64. */
export async function toQrImage(content: string): Promise<string> {
  if (content.startsWith('data:')) return content;
  const isImage = /^(iVBORw0KGgo|\/9j\/)/.test(content);
  return isImage
    ? `data:image/png;base64,${content}`
    : toDataURL(content, { margin: 1, width: 320 });
}

/** The login as other parts of the application use it, with the code as an image. */
export const weixinLogin = {
  get WEIXIN_DEFAULT_BASE_URL() {
    return getWeixinEndpoints().apiBaseUrl;
  },
  collectLocalWeixinBotTokens,
  async fetchQRCode(request: { apiBaseUrl: string; localTokenList: string[] }) {
    const { qrcode, qrcode_img_content } = await createLoginClient().fetchQRCode(request);
    return { qrcode, qrcode_img_content: await toQrImage(qrcode_img_content) };
  },
  pollQRStatus: (baseUrl: string, qrcode: string): Promise<QrStatus> =>
    followLogin(createLoginClient(), baseUrl, qrcode),
};
