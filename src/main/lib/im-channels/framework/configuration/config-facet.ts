import { isRecord } from '#shared/json.ts';
import type { ChannelConfig, ChannelConfigFacet } from '../plugins/channel-plugin.ts';

const mask = '•';
const secretField = /secret|password|token|key$/i;

/** Creates the part of a plugin that knows its settings. A channel is enabled only if `enabled` is exactly true. */
export function createChannelConfigFacet(
  input: Pick<ChannelConfigFacet, 'isConfigured' | 'isRemoteGateOpen' | 'cleanupBeforeDelete'> &
    Partial<Pick<ChannelConfigFacet, 'isEnabled'>>,
): ChannelConfigFacet {
  return {
    isEnabled: ({ enabled }) => enabled === true,
    ...input,
    schema: { validate: (value): value is ChannelConfig => isRecord(value) },
    normalize: (value) => (isRecord(value) ? { ...value } : {}),
    redact: redactConfig,
  };
}

/** Returns the config with its secrets masked, to be shown. */
export function redactConfig(config: ChannelConfig): ChannelConfig {
  const fields = Object.entries(config).map(([name, value]) => [
    name,
    typeof value === 'string' && secretField.test(name) ? maskSecret(value) : value,
  ]);
  return Object.fromEntries(fields) as ChannelConfig;
}

/** Returns a form of the secret that can be shown. A page that sends it back leaves the secret unchanged. */
export function maskSecret(secret: string): string {
  return mask.repeat(secret.length);
}

/** Returns whether a secret of the config is only there in its masked form. The user has to enter it again. */
export function hasMaskedSecret(config: ChannelConfig): boolean {
  return Object.values(config).some((value) => typeof value === 'string' && isMaskedSecret(value));
}

export function isMaskedSecret(text: string): boolean {
  return text !== '' && Array.from(text).every((character) => character === mask);
}
