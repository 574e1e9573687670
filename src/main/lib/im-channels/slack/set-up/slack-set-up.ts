import { t } from '#main/lib/desktop/language.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { AccessPolicy } from '#shared/im-channels/channels.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SlackTokenName } from '../../credentials/channel-credentials.ts';
import type { ChannelConfig } from '../../framework/plugins/channel-plugin.ts';
import { checkSlackTokens, type SlackTokens, type TokenProblem } from './token-check.ts';

export interface SlackSettings {
  enabled: boolean;
  accessPolicy?: AccessPolicy;
  /** Without a token, the stored one stays. */
  botToken?: string;
  appToken?: string;
}

type SaveResult =
  | { success: true; teamName: string; botName: string }
  | ({ success: false } & TokenProblem);

interface Deps {
  channels: {
    getConfig(channelId: string): Readonly<ChannelConfig> | undefined;
    saveConfig(channelId: string, config: ChannelConfig): Promise<unknown>;
  };
  tokens: {
    load(name: SlackTokenName): Promise<string | undefined>;
    save(name: SlackTokenName, value: string): Promise<void>;
  };
  fetch: typeof globalThis.fetch;
  log: CategoryLogger;
}

/** Sets up the connection to a workspace. */
export class SlackSetUp {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the settings for the pages, without the tokens, or null before the first set-up. */
  async read() {
    const config = this.#deps.channels.getConfig('slack');
    if (!config?.teamId) return null;
    const tokens = await this.#loadTokens();
    return {
      enabled: config.enabled === true,
      accessPolicy: readAccessPolicy(config),
      hasBotToken: tokens.botToken !== '',
      hasAppToken: tokens.appToken !== '',
      teamName: config.teamName as string | undefined,
      botName: config.botName as string | undefined,
    };
  }

  /** Asks Slack about both tokens before it stores anything. Switching off works without Slack. */
  async save({ enabled, accessPolicy, ...entered }: SlackSettings): Promise<SaveResult> {
    const { channels, fetch, log } = this.#deps;
    const config = channels.getConfig('slack');
    const policy = accessPolicy ?? readAccessPolicy(config);
    if (!enabled && config?.teamId && !entered.botToken && !entered.appToken) {
      await channels.saveConfig('slack', { ...config, enabled, accessPolicy: policy });
      return { success: true, teamName: String(config.teamName), botName: String(config.botName) };
    }
    const stored = await this.#loadTokens();
    const tokens: SlackTokens = {
      botToken: entered.botToken?.trim() || stored.botToken,
      appToken: entered.appToken?.trim() || stored.appToken,
    };
    const account = await checkSlackTokens(tokens, { fetch, log });
    if ('error' in account) return { success: false, ...account };
    try {
      await this.#deps.tokens.save('bot', tokens.botToken);
      await this.#deps.tokens.save('app', tokens.appToken);
    } catch (error) {
      if (!hasErrorCode(error, 'CHANNEL_CREDENTIAL_ENCRYPTION_UNAVAILABLE')) throw error;
      return { success: false, error: t('channels.credentials.unavailable') };
    }
    await channels.saveConfig('slack', { enabled, accessPolicy: policy, ...account });
    return { success: true, teamName: account.teamName, botName: account.botName };
  }

  async #loadTokens(): Promise<SlackTokens> {
    const { tokens } = this.#deps;
    const [botToken = '', appToken = ''] = [await tokens.load('bot'), await tokens.load('app')];
    return { botToken, appToken };
  }
}

function readAccessPolicy(config: Readonly<ChannelConfig> | undefined): AccessPolicy {
  return config?.accessPolicy === 'open' ? 'open' : 'pairing';
}
