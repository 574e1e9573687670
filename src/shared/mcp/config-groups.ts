import type { ShownServerConfig } from './connector.ts';

/** A connector's configuration as pages may see it. */
export interface ShownConfigEntry extends ShownServerConfig {
  enabled: boolean;
  _source?: string;
  _installSource?: string;
  _marketId?: string;
  _builtinId?: string;
  _displayName?: string;
  _iconUrl?: string;
}

/** All connectors by name, grouped by who manages them. */
export type McpConfigGroups = Record<
  'custom' | 'market' | 'enterprise' | 'builtin' | 'plugin',
  Record<string, ShownConfigEntry>
>;
