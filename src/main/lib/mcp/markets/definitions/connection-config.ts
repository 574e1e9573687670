import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { renderMarketServerConfig } from './installed-parameters.ts';
import { resolveEffectiveConfig } from '../../connectors/config-template.ts';

/** Returns the configuration to connect with: the organisation's override applied and the user's values filled in. */
export function resolveConnectionConfig(
  { config, enabled }: Pick<ConnectorRecord, 'config' | 'enabled'>,
  log: CategoryLogger,
): StoredServerConfig {
  // The record's switch holds, because `enabled` in the configuration is only its initial value.
  return { ...renderMarketServerConfig(resolveEffectiveConfig(config, log)), enabled };
}
