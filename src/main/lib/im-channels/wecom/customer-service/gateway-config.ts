import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface GatewayConfig {
  enabled: boolean;
  url: string;
  /** A secret. */
  token: string;
}

const device = { scope: 'device' } as const;
const text = { ...device, schema: z.string(), default: '' };

/** The settings of versions before the channels had settings of their own. */
const OLD_CONFIG_KEYS = {
  enabled: defineSetting({
    ...device,
    key: 'wechatGatewayEnabled',
    schema: z.boolean(),
    default: false,
  }),
  url: defineSetting({ ...text, key: 'wechatGatewayUrl' }),
  token: defineSetting({ ...text, key: 'wechatGatewayToken' }),
};

const storedConfig = z.record(z.string(), z.unknown()).optional();
const channelSetting = (channelId: string) =>
  defineSetting({
    ...device,
    key: `channel:${channelId}`,
    schema: storedConfig,
    default: undefined,
  });
const gatewaySetting = channelSetting('wecom-kf');
const channelConfigSetting = channelSetting('wecom');

const MACHINE_INSTANCE_ID_KEY = defineSetting({ ...text, key: 'wecomMachineInstanceId' });

/**
 * Takes over the old settings of the gateway. It is for installations without identities, and a failure does not keep
 * the channels from starting.
 */
export function migrateOldConfig(log: CategoryLogger, env: NodeJS.ProcessEnv = process.env): void {
  try {
    if (getSetting(gatewaySetting) || getSetting(channelConfigSetting)) return;
    const { WECOM_GATEWAY_ENABLED, WECOM_GATEWAY_URL, WECOM_GATEWAY_TOKEN } = env;
    const config: GatewayConfig = {
      enabled:
        WECOM_GATEWAY_ENABLED === undefined
          ? getSetting(OLD_CONFIG_KEYS.enabled)
          : WECOM_GATEWAY_ENABLED === 'true',
      url: WECOM_GATEWAY_URL || getSetting(OLD_CONFIG_KEYS.url),
      token: WECOM_GATEWAY_TOKEN || getSetting(OLD_CONFIG_KEYS.token),
    };
    if (!config.url || !config.token) return;
    setSetting(gatewaySetting, { ...config });
    log.info('Migrated old WeChat gateway config to channel:wecom-kf');
  } catch (error) {
    log.warn('Config migration failed (non-fatal)', { error: errorMessage(error) });
  }
}

/** Returns the id by which the gateway knows this installation. One that cannot be stored is valid for this run only. */
export function getOrCreateDevizovevMachineId(log: CategoryLogger): string {
  const stored = getSetting(MACHINE_INSTANCE_ID_KEY);
  if (stored) return stored;
  const machineId = `devizovev-${randomUUID()}`;
  try {
    setSetting(MACHINE_INSTANCE_ID_KEY, machineId);
    log.info('Created the machine instance id', { machineId });
  } catch (error) {
    log.warn('Failed to store the machine instance id', { error: errorMessage(error) });
  }
  return machineId;
}
