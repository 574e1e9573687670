import { type CapabilityResult, fail, succeed } from '#main/lib/capabilities/capability.ts';
import { readText } from '#main/lib/capabilities/request-params.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type {
  ChannelConfig,
  ImChannelServices,
  RegistrationAnswer,
  StartedRegistration,
} from './im-channel-services.ts';
import type { WecomBotCreation } from './wecom-bot-creation.ts';

interface Deps {
  services: ImChannelServices;
  wecomBots: Pick<WecomBotCreation, 'generateWecomBotQRCode' | 'pollWecomBotQRResult'>;
  /** Names this product to the registration service. */
  registrationSource: string;
  appVersion: string;
  log: CategoryLogger;
}

type Params = Record<string, unknown>;
type FeishuBrand = 'feishu' | 'lark';

/** Each service has its own name for the code. */
interface StartedCode {
  deviceCode?: string;
  qrcode?: string;
  scode?: string;
  expireIn?: number;
}

const urlHint = (handle: string): string =>
  `Render this URL as a QR code or open it in browser. Then use pollQR with ${handle} to check status.`;
const pendingErrors = new Set(['authorization_pending', 'slow_down']);
/** Not every service says how long its code lasts. */
const defaultLifetimeSeconds = 600;
const brandNames: Readonly<Record<FeishuBrand, string>> = { feishu: 'Feishu', lark: 'Lark' };

/** Signs messaging channels in by a code that the user scans. */
export class ChannelQrAuthorization {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async startQRAuth(channelId: string): Promise<CapabilityResult> {
    const { QR_SUPPORTED_CHANNELS, registrationCodes } = this.#deps.services;
    if (!QR_SUPPORTED_CHANNELS.has(channelId)) return refuseQr(channelId);
    try {
      const registration = registrationCodes.beginIdentityChannelRegistration(channelId);
      const result = await this.#start(channelId);
      const { deviceCode, qrcode, scode, expireIn } = (result.data ?? {}) as StartedCode;
      const code = deviceCode ?? qrcode ?? scode;
      if (code) registration.register(code, expireIn ?? defaultLifetimeSeconds);
      return result;
    } catch (error) {
      return fail(errorMessage(error));
    }
  }

  async #start(channelId: string): Promise<CapabilityResult> {
    switch (channelId) {
      case 'tamblo':
        return this.startTambloQR();
      case 'tamblo-global':
        return this.startTambloGlobalQR(channelId);
      case 'feishu':
      case 'lark':
        return this.startFeishuQR(channelId);
      case 'weixin':
        return this.startWeixinQR();
      case 'wecom-bot':
        return this.startWecomBotQR();
      default:
        return fail(`QR auth not implemented for "${channelId}"`);
    }
  }

  async pollQRAuth(channelId: string, params: Params): Promise<CapabilityResult> {
    const { services } = this.#deps;
    const { registrations } = services;
    if (!services.QR_SUPPORTED_CHANNELS.has(channelId)) return refuseQr(channelId);
    try {
      switch (channelId) {
        case 'tamblo':
          return await this.#pollClient(channelId, params, registrations.tambloRegistrationPoll);
        case 'tamblo-global':
          return await this.#pollClient(channelId, params, registrations.pollRegistration);
        case 'feishu':
        case 'lark':
          return await this.#pollFeishuQR(channelId, params);
        case 'weixin':
          return await this.#pollWeixinQR(params);
        case 'wecom-bot':
          return await this.pollWecomBotQR(params);
        default:
          return fail(`QR poll not implemented for "${channelId}"`);
      }
    } catch (error) {
      return hasErrorCode(error, 'IDENTITY_QR_REGISTRATION_STALE')
        ? fail('This code was not started here, or it has expired. Start again with startQR.')
        : fail(errorMessage(error));
    }
  }

  async startTambloQR(): Promise<CapabilityResult> {
    const { services, registrationSource } = this.#deps;
    const { tambloRegistrationInit, tambloRegistrationBegin } = services.registrations;
    const { nonce } = await tambloRegistrationInit(registrationSource);
    const begun = await tambloRegistrationBegin(nonce);
    return succeed('Tamblo QR code URL generated. User needs to scan the QR code to authorize.', {
      channelId: 'tamblo',
      qrType: 'url',
      verificationUrl: begun.pc_verification_uri_complete || begun.verification_uri_complete,
      deviceCode: begun.device_code,
      pollInterval: begun.interval ?? 5,
      expireIn: begun.expires_in ?? 7200,
      hint: urlHint('deviceCode'),
    });
  }

  async startTambloGlobalQR(channelId: string): Promise<CapabilityResult> {
    const { success, error, verificationUrl, deviceCode, interval, expireIn } =
      await this.#deps.services.registrations.startRegistration();
    if (!success) return fail(error ?? 'The registration could not be started');
    return succeed('Scan the QR code to authorize, then poll with deviceCode.', {
      channelId,
      qrType: 'url',
      verificationUrl,
      deviceCode,
      pollInterval: interval,
      expireIn,
    });
  }

  /** Both brands register at the Feishu service, which tells them apart by the account that scans. */
  async startFeishuQR(brand: FeishuBrand): Promise<CapabilityResult> {
    const { services, appVersion } = this.#deps;
    const { feishuRegistrationInit, feishuRegistrationBegin } = services.registrations;
    const { supported_auth_methods: methods } = await feishuRegistrationInit('feishu');
    if (!methods.includes('client_secret')) {
      return fail(`Current environment does not support client_secret auth for ${brand}`);
    }
    const begun = await feishuRegistrationBegin('feishu');
    const verificationUrl = new URL(begun.verification_uri_complete);
    verificationUrl.searchParams.set('from', 'nuvikwork');
    verificationUrl.searchParams.set('lpv', appVersion);
    return succeed(
      `${brandNames[brand]} QR code URL generated. User needs to scan the QR code to authorize.`,
      {
        channelId: brand,
        qrType: 'url',
        verificationUrl: verificationUrl.href,
        deviceCode: begun.device_code,
        pollInterval: begun.interval ?? 5,
        expireIn: begun.expire_in ?? begun.expires_in ?? 600,
        hint: urlHint('deviceCode'),
      },
    );
  }

  async startWeixinQR(): Promise<CapabilityResult> {
    const { channelManager, weixin } = this.#deps.services;
    const { qrcode, qrcode_img_content: qrcodeImg } = await weixin.fetchQRCode({
      apiBaseUrl: weixin.WEIXIN_DEFAULT_BASE_URL,
      localTokenList: weixin.collectLocalWeixinBotTokens(channelManager.getConfig('weixin')),
    });
    return succeed('WeChat QR code image generated. User needs to scan with WeChat to login.', {
      channelId: 'weixin',
      qrType: 'base64Image',
      qrcode,
      qrcodeImg,
      hint: 'Display the base64 image to user. Then use pollQR with qrcode to check status.',
    });
  }

  async startWecomBotQR(): Promise<CapabilityResult> {
    const { authUrl, scode } = await this.#deps.wecomBots.generateWecomBotQRCode();
    return succeed('WeCom Bot QR code URL generated. Admin needs to scan to create the bot.', {
      channelId: 'wecom-bot',
      qrType: 'url',
      authUrl,
      scode,
      hint: urlHint('scode'),
    });
  }

  async pollWecomBotQR(params: Params): Promise<CapabilityResult> {
    const { services, wecomBots, log } = this.#deps;
    const scode = readText(params.scode);
    if (!scode) return fail('Missing params.scode for WeCom Bot QR poll');
    const result = await this.#followCode('wecom-bot', scode, async (registration) => {
      const answer = await wecomBots.pollWecomBotQRResult(scode);
      if (answer.status === 'success') useOnce(registration);
      return answer;
    });
    if (result.status === 'pending') {
      return succeed('Waiting for admin to scan QR code with WeCom...', { status: 'pending' });
    }
    const { botId, secret } = result;
    const shortId = botId.slice(0, 8);
    await services.channelManager.saveConfig('wecom-bot', { enabled: true, botId, secret });
    log.info('WeCom bot configured via Connector', { botId: shortId });
    services.refreshWecomMcpProvider().catch((error: unknown) => {
      log.warn('Failed to refresh the WeCom MCP provider', { error: errorMessage(error) });
    });
    return succeed(`WeCom Bot created and configured successfully (botId: ${shortId}...).`, {
      status: 'success',
      botId,
    });
  }

  /** Asks the Lark service about an account that belongs there. Returns a refusal if that does not help either. */
  async resolveLarkPollResponse(
    deviceCode: string,
    brand: FeishuBrand,
    answer: RegistrationAnswer,
  ): Promise<RegistrationAnswer | CapabilityResult> {
    const isLarkAccount = answer.user_info?.tenant_brand === 'lark';
    if (brand !== 'lark' || !isIncomplete(answer) || !isLarkAccount) return answer;
    const { feishuRegistrationPoll } = this.#deps.services.registrations;
    const second = await feishuRegistrationPoll(deviceCode, 'lark');
    return isIncomplete(second)
      ? fail('Registration credentials are incomplete. Please scan again.')
      : second;
  }

  async #pollFeishuQR(brand: FeishuBrand, params: Params): Promise<CapabilityResult> {
    const { feishuRegistrationPoll } = this.#deps.services.registrations;
    const deviceCode = readText(params.deviceCode);
    if (!deviceCode) return missingDeviceCode(brand);
    return this.#followCode(brand, deviceCode, async (registration) => {
      const first = await feishuRegistrationPoll(deviceCode, 'feishu');
      const answer = await this.resolveLarkPollResponse(deviceCode, brand, first);
      if ('success' in answer) return answer;
      return this.#store(brand, registration, answer, (id, secret) => ({
        appId: id,
        appSecret: secret,
      }));
    });
  }

  async #pollClient(
    channelId: string,
    params: Params,
    poll: (deviceCode: string) => Promise<RegistrationAnswer>,
  ): Promise<CapabilityResult> {
    const deviceCode = readText(params.deviceCode);
    if (!deviceCode) return missingDeviceCode(channelId);
    return this.#followCode(channelId, deviceCode, async (registration) =>
      this.#store(channelId, registration, await poll(deviceCode), (id, secret) => ({
        clientId: id,
        clientSecret: secret,
      })),
    );
  }

  async #pollWeixinQR(params: Params): Promise<CapabilityResult> {
    const { weixin } = this.#deps.services;
    const qrcode = readText(params.qrcode);
    if (!qrcode) return fail('Missing params.qrcode for weixin QR poll');
    return this.#followCode('weixin', qrcode, async (registration) => {
      const answer = await weixin.pollQRStatus(weixin.WEIXIN_DEFAULT_BASE_URL, qrcode);
      const { status, bot_token: botToken, baseurl: baseUrl } = answer;
      if (status === 'expired') return fail('The QR code has expired. Start again with startQR.');
      if (status === 'need_verifycode') {
        return fail('WeChat wants a number typed in. Ask the user to connect it in the settings.');
      }
      const stored = this.#deps.services.channelManager.getConfig('weixin');
      // The account was connected before, and its token still holds.
      if (status === 'binded_redirect' && !botToken && stored?.botToken) {
        return this.#configure('weixin', registration, stored);
      }
      if (!botToken) return waiting();
      const account = { botToken, ...(baseUrl && { baseUrl }) };
      return this.#configure('weixin', registration, account);
    });
  }

  /** Asks about a code that was started here. With somebody else's, the channel would belong to them. */
  async #followCode<Result>(
    channelId: string,
    code: string,
    ask: (registration: StartedRegistration) => Promise<Result>,
  ): Promise<Result> {
    const { registrationCodes } = this.#deps.services;
    const registration = registrationCodes.acquireIdentityChannelRegistration(channelId, code);
    try {
      return await ask(registration);
    } finally {
      registration.release();
    }
  }

  #store(
    channelId: string,
    registration: StartedRegistration,
    answer: RegistrationAnswer,
    toConfig: (id: string, secret: string) => Record<string, string>,
  ): Promise<CapabilityResult> | CapabilityResult {
    const { client_id: id, client_secret: secret, error } = answer;
    if (id && secret) return this.#configure(channelId, registration, toConfig(id, secret));
    if (error && !pendingErrors.has(error)) return fail(`The authorization failed: ${error}`);
    return waiting();
  }

  /** Keeps what the user has chosen for the channel, such as who may write to it. */
  async #configure(
    channelId: string,
    registration: StartedRegistration,
    credentials: ChannelConfig,
  ): Promise<CapabilityResult> {
    useOnce(registration);
    const { channelManager } = this.#deps.services;
    // These belong to the account that the channel had before.
    const {
      robotCode: _robot,
      baseUrl: _address,
      ...kept
    } = channelManager.getConfig(channelId) ?? {};
    await channelManager.saveConfig(channelId, { ...kept, ...credentials, enabled: true });
    this.#deps.log.info('Channel configured via Connector', { channelId });
    return succeed(`Channel "${channelId}" is authorized and configured.`, { status: 'success' });
  }
}

function useOnce(registration: StartedRegistration): void {
  registration.check();
  registration.consume();
}

function isIncomplete({ client_id: id, client_secret: secret }: RegistrationAnswer): boolean {
  return Boolean(id) && !secret;
}

function waiting(): CapabilityResult {
  return succeed('Waiting for the user to scan the QR code...', { status: 'pending' });
}

function missingDeviceCode(channelId: string): CapabilityResult {
  return fail(`Missing params.deviceCode for ${channelId} QR poll`);
}

function refuseQr(channelId: string): CapabilityResult {
  return fail(`Channel "${channelId}" does not support QR code authentication`);
}
