import type { JsonValue } from '#shared/json.ts';
import type { BuiltinDefaults } from './defaults-state.ts';

export interface BuiltinMcpServer {
  id: string;
  defaultEnabled: boolean;
  /** The server's entry, in which placeholders stand for the parameters. */
  defaultConfig: Record<string, JsonValue>;
  parameters?: readonly { key: string; required?: boolean }[];
  iconUrl?: string;
  name?: string;
  description?: string;
}

/** Enables the new servers that are on by default, and returns the ids of all new ones. */
export function enableBuiltinMcpServers(
  state: BuiltinDefaults,
  servers: readonly BuiltinMcpServer[],
): string[] {
  const added = servers.filter(({ id }) => !state.initializedBuiltinMcpServers.includes(id));
  for (const { id, defaultEnabled } of added) {
    if (defaultEnabled && !state.enabledBuiltinMcpServers.includes(id)) {
      state.enabledBuiltinMcpServers.push(id);
    }
  }
  return added.map(({ id }) => id);
}
