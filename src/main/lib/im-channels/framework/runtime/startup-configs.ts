import { toTrimmedText } from '#shared/json.ts';
import type { ChannelManager } from './channel-manager.ts';

type Configs = Pick<ChannelManager, 'updateConfigOnly'>;

const isBlank = (value: unknown): boolean => toTrimmedText(value) === '';

/** Disables Teams if its settings are incomplete, unless this device forces it to run. */
export function ensureTeamsStartupConfig(configs: Configs, isForced: boolean): Promise<void> {
  return configs.updateConfigOnly('msteams', (config) => {
    if (isForced) {
      return config?.enabled === true ? undefined : { ...config, enabled: true };
    }
    if (!config) return { enabled: false };
    const { enabled, appId, credentialTenantId, tenantId } = config;
    const isIncomplete = isBlank(appId) || (isBlank(credentialTenantId) && isBlank(tenantId));
    return enabled === true && isIncomplete ? { ...config, enabled: false } : undefined;
  });
}

/** Disables Slack if its settings are incomplete. */
export function ensureSlackStartupConfig(configs: Configs): Promise<void> {
  return configs.updateConfigOnly('slack', (config) => {
    if (!config) return { enabled: false };
    const isIncomplete = [config.teamId, config.botUserId, config.botId].some(isBlank);
    return config.enabled === true && isIncomplete ? { ...config, enabled: false } : undefined;
  });
}
