import { t } from '#main/lib/desktop/language.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import { toTrimmedText } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ChannelConfig } from '../../framework/plugins/channel-plugin.ts';
import type { BotCredentials } from '../gateway/frames.ts';
import { findDeploymentGateway, normalizeGatewayAddress } from '../gateway/gateway-address.ts';
import { TeamsGatewayApi } from '../gateway/gateway-api.ts';
import { TeamsWsClient } from '../gateway/teams-ws-client.ts';
import { explainStartFailure } from '../start-failure.ts';

/** Where Microsoft delivers the bot's messages. */
const messagingPath = '/v1/teams/messages';

export interface TeamsSettings {
  enabled: boolean;
  appId: string;
  credentialTenantId: string;
  appPassword?: string;
  keepExistingPassword?: boolean;
  gatewayUrl?: string;
  autoApproveGroupAdmission: boolean;
  /** The host of a gateway that the user has agreed to. */
  acceptedGateway?: string;
}

type SaveResult =
  | { success: true }
  /** With `gatewayToAccept`, the user has to be asked whether their messages may go there. */
  | { success: false; error: string; gatewayToAccept?: string };

interface Deps {
  channels: {
    getConfig(channelId: string): Readonly<ChannelConfig> | undefined;
    saveConfig(channelId: string, config: ChannelConfig): Promise<unknown>;
  };
  password: { load(): Promise<string | undefined>; save(password: string): Promise<void> };
  getAccountToken: (forceRefresh?: boolean) => Promise<string>;
  getInstanceId: () => string;
  findDeploymentGateway?: typeof findDeploymentGateway;
  fetch: typeof globalThis.fetch;
  log: CategoryLogger;
}

/** Sets up the connection to a bot for Microsoft Teams. */
export class TeamsSetUp {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the settings for the pages, without the password, or null before the first set-up. */
  async read() {
    const config = this.#deps.channels.getConfig('msteams');
    const appId = toTrimmedText(config?.appId);
    if (!config || !appId) return null;
    return {
      enabled: config.enabled === true,
      appId,
      credentialTenantId:
        toTrimmedText(config.credentialTenantId) || toTrimmedText(config.tenantId),
      hasPassword: (await this.#deps.password.load()) !== undefined,
      gatewayUrl: toTrimmedText(config.gatewayUrl) || undefined,
      autoApproveGroupAdmission: config.autoApproveGroupAdmission === true,
    };
  }

  /** Returns the address that the user enters at Microsoft, or why there is none. */
  async describe(gatewayUrl = ''): Promise<{
    messagingEndpoint?: string;
    unavailableReason?: string;
  }> {
    try {
      const address = this.#resolveGateway(gatewayUrl);
      if (!gatewayUrl.trim() && !(await this.#exists(address))) {
        return { unavailableReason: t('channels.teams.error.noGateway') };
      }
      return { messagingEndpoint: address + messagingPath };
    } catch (error) {
      return { unavailableReason: explainStartFailure(error).message };
    }
  }

  /** Registers the bot once before it stores anything. Switching off works without the gateway. */
  async save({ acceptedGateway, ...settings }: TeamsSettings): Promise<SaveResult> {
    const { channels, password } = this.#deps;
    const config: ChannelConfig = {
      enabled: settings.enabled,
      appId: settings.appId.trim(),
      credentialTenantId: settings.credentialTenantId.trim(),
      autoApproveGroupAdmission: settings.autoApproveGroupAdmission,
    };
    try {
      const typed = settings.gatewayUrl?.trim() ?? '';
      if (typed) {
        const address = normalizeGatewayAddress(typed);
        const { host } = new URL(address);
        if (host !== acceptedGateway && !this.#isKnownGateway(address)) {
          const error = t('channels.teams.error.newGateway', { host });
          return { success: false, error, gatewayToAccept: host };
        }
        config.gatewayUrl = address;
      }
      const entered = settings.keepExistingPassword ? undefined : settings.appPassword?.trim();
      if (settings.enabled) {
        const appPassword = entered || (await password.load());
        if (!appPassword) throw new CodedError('TEAMS_PASSWORD_MISSING');
        const { appId, credentialTenantId: tenantId } = config as Record<string, string>;
        const refusal = await this.#tryRegistration(this.#resolveGateway(typed), {
          appId: appId!,
          tenantId: tenantId!,
          appPassword,
        });
        if (refusal) return { success: false, error: refusal };
      }
      if (entered) await password.save(entered);
    } catch (error) {
      const isLocked = hasErrorCode(error, 'CHANNEL_CREDENTIAL_ENCRYPTION_UNAVAILABLE');
      return {
        success: false,
        error: isLocked
          ? t('channels.credentials.unavailable')
          : explainStartFailure(error).message,
      };
    }
    await channels.saveConfig('msteams', config);
    return { success: true };
  }

  /** The deployment's own gateway, and the one that was accepted before, need no question. */
  #isKnownGateway(address: string): boolean {
    const { channels, findDeploymentGateway: find = findDeploymentGateway } = this.#deps;
    const accepted = channels.getConfig('msteams')?.gatewayUrl;
    return address === accepted || address === find();
  }

  #resolveGateway(typed: string): string {
    const { findDeploymentGateway: find = findDeploymentGateway } = this.#deps;
    const address = typed ? normalizeGatewayAddress(typed) : find();
    if (!address) throw new CodedError('TEAMS_GATEWAY_UNAVAILABLE');
    return address;
  }

  async #exists(address: string): Promise<boolean> {
    const signal = AbortSignal.timeout(5000);
    const { status } = await this.#deps.fetch(`${address}/health`, { signal });
    return status !== 501;
  }

  /** Returns why the gateway refuses the bot, if it does. */
  async #tryRegistration(
    baseUrl: string,
    credentials: BotCredentials,
  ): Promise<string | undefined> {
    const { getAccountToken, getInstanceId, fetch, log } = this.#deps;
    const instanceId = getInstanceId();
    const api = new TeamsGatewayApi({ baseUrl, instanceId, getAccountToken, fetch, log });
    const unreachable = await api.checkTeamsGatewayReachable(log);
    if (unreachable) return t('channels.teams.error.offline', { reason: unreachable });
    const client = new TeamsWsClient({
      url: `${baseUrl.replace(/^http/, 'ws')}/v1/ws`,
      gatewaySessionToken: await api.openSession(),
      credentials,
      instanceId,
      log,
      // Deliveries stay with the gateway until the channel itself connects.
      onDelivery: () => Promise.reject(new Error('The channel has not started')),
    });
    try {
      await client.start();
      const { ok, errors } = await client.waitForRegisterAck();
      if (ok) return undefined;
      const isClaimed = errors.some(({ errorCode }) => errorCode === 'BOT_ALREADY_CLAIMED');
      return t(`channels.teams.error.${isClaimed ? 'claimed' : 'refused'}`);
    } finally {
      client.stop();
    }
  }
}
