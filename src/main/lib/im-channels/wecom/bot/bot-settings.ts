import type { WecomBotCreation } from '#main/lib/app-connectors/self-control/families/channels/wecom-bot-creation.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { isMaskedSecret, maskSecret } from '../../framework/configuration/config-facet.ts';
import type { ChannelRegistrations } from '../../framework/configuration/registrations.ts';
import type { ChannelConfig } from '../../framework/plugins/channel-plugin.ts';

interface Deps {
  configs: {
    getConfig(channelId: string): ChannelConfig | undefined;
    saveConfig(channelId: string, config: ChannelConfig): Promise<void>;
  };
  registrations: Pick<
    ChannelRegistrations,
    'acquireIdentityChannelRegistration' | 'beginIdentityChannelRegistration'
  >;
  bots: Pick<WecomBotCreation, 'generateWecomBotQRCode' | 'pollWecomBotQRResult'>;
  refreshWecomMcpProvider: () => Promise<void>;
}

export interface WecomBotConfig {
  enabled: boolean;
  botId: string;
  secret: string;
  /** Another endpoint than WeCom's public one. */
  wsUrl?: string;
}

const channelId = 'wecom-bot';
const creationLifetimeSeconds = 600;
const log = createCategoryLogger('Channel:wecom-bot');

/** Reads and stores the bot's account, which the user types or an administrator creates by scanning a code. */
export class WecomBotSettings {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the config with its secret masked, or null if there is none. */
  read(): WecomBotConfig | null {
    const { enabled, botId, secret, wsUrl } = this.#stored() ?? {};
    if (!botId || !secret) return null;
    return {
      enabled: enabled === true,
      botId,
      secret: maskSecret(secret),
      ...(wsUrl && { wsUrl }),
    };
  }

  /** A masked secret leaves the stored one unchanged. */
  async save({ secret: given, wsUrl, ...settings }: WecomBotConfig): Promise<{ success: true }> {
    const secret = isMaskedSecret(given) ? this.#stored()?.secret : given;
    if (!secret) throw new CodedError('WECOM_BOT_SECRET_MISSING');
    if (wsUrl && !isSecureSocketUrl(wsUrl)) throw new CodedError('WECOM_BOT_URL_INVALID');
    const config = { ...settings, secret, ...(wsUrl && { wsUrl }) };
    await this.#deps.configs.saveConfig(channelId, config);
    return { success: true };
  }

  async startCreation(): Promise<{ scode: string; authUrl: string }> {
    const { bots, registrations } = this.#deps;
    const registration = registrations.beginIdentityChannelRegistration(channelId);
    const created = await bots.generateWecomBotQRCode();
    registration.register(created.scode, creationLifetimeSeconds);
    return created;
  }

  /** Stores the bot once the administrator has created it. */
  async pollCreation(scode: string): Promise<{ status: 'pending' | 'success' }> {
    const { bots, registrations, configs, refreshWecomMcpProvider } = this.#deps;
    const creation = registrations.acquireIdentityChannelRegistration(channelId, scode);
    try {
      const result = await bots.pollWecomBotQRResult(scode);
      creation.check();
      if (result.status === 'pending') return { status: 'pending' };
      const { botId, secret } = result;
      creation.consume();
      await configs.saveConfig(channelId, { enabled: true, botId, secret });
      refreshWecomMcpProvider().catch((error: unknown) => {
        log.warn('Failed to refresh the WeCom MCP provider', { error: errorMessage(error) });
      });
      return { status: 'success' };
    } finally {
      creation.release();
    }
  }

  #stored(): Partial<WecomBotConfig> | undefined {
    return this.#deps.configs.getConfig(channelId) as Partial<WecomBotConfig> | undefined;
  }
}

/** The secret travels to this address, so it must be encrypted unless it stays on this computer. */
function isSecureSocketUrl(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return protocol === 'wss:' || (protocol === 'ws:' && isLoopbackHost(hostname));
}
