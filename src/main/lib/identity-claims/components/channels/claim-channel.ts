import { hasMaskedSecret } from '#main/lib/im-channels/framework/configuration/config-facet.ts';
import type {
  ChannelConfig,
  ChannelPluginDefinition,
} from '#main/lib/im-channels/framework/plugins/channel-plugin.ts';

export type ChannelClaim =
  /** The user has to connect it again. Nothing of its settings is carried over. */
  | { kind: 'requires_authorization' }
  | { kind: 'claimed'; robotId: string | null; config: ChannelConfig; secrets: Secrets };

type Secrets = ReadonlyMap<string, string>;
type Plugin = Pick<ChannelPluginDefinition, 'config' | 'security'>;

interface ClaimDeps {
  findPlugin: (channelId: string) => Plugin | undefined;
  /** Returns the secrets that are kept outside the settings. Throws if they cannot be used any more. */
  readSecrets: (channelId: string) => Promise<Secrets>;
}

interface SourceRow {
  channelId: string;
  /** The settings, as JSON. */
  value: string;
}

/** Decides whether a channel of the old data can go on with its settings. Never throws. */
export async function decideChannelClaim(row: SourceRow, deps: ClaimDeps): Promise<ChannelClaim> {
  const claimed = await claimSettings(row, deps).catch(() => undefined);
  return claimed ?? { kind: 'requires_authorization' };
}

async function claimSettings(
  { channelId, value }: SourceRow,
  { findPlugin, readSecrets }: ClaimDeps,
): Promise<ChannelClaim | undefined> {
  const plugin = findPlugin(channelId);
  const stored: unknown = JSON.parse(value);
  if (!plugin?.config.schema.validate(stored) || hasMaskedSecret(stored)) return undefined;
  const config = plugin.config.normalize(stored);
  if (plugin.config.isEnabled(config) && !plugin.config.isConfigured(config)) return undefined;
  const secrets = await readSecrets(channelId);
  const robotId = plugin.security.resolveRobotId?.(config) ?? null;
  return { kind: 'claimed', robotId, config, secrets };
}
