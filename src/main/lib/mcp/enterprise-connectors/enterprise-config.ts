import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import { mcpServerConfigSchema, type StoredServerConfig } from '#shared/mcp/server-config.ts';

export type EnterpriseServers = Record<string, StoredServerConfig>;

const nameSchema = z.string().trim().min(1).max(128);

/**
 * Returns the connectors of an organisation's configuration, which is the text of an `mcp.json` file. In strict mode an
 * invalid connector throws; otherwise it is left out.
 */
export function parseEnterpriseMcp(text: string, { strict = false } = {}): EnterpriseServers {
  const document: unknown = JSON.parse(text);
  if (!isRecord(document)) throw new Error('The enterprise connector configuration is no object');
  const servers = document.mcpServers ?? document;
  if (!isRecord(servers)) throw new Error('The enterprise connector configuration has no servers');
  const entries = Object.entries(servers).flatMap(([name, value]) => {
    const config = mcpServerConfigSchema.safeParse(value);
    if (config.success && nameSchema.safeParse(name).success) {
      return [[name, toEnterpriseEntry(value, config.data)] as const];
    }
    if (strict) throw new Error(`Invalid enterprise connector: ${name}`, { cause: config.error });
    return [];
  });
  return Object.fromEntries(entries);
}

/** Only the texts for display are taken from the organisation's managed fields. */
function toEnterpriseEntry(value: unknown, config: object): StoredServerConfig {
  const texts = Object.entries(isRecord(value) ? value : {}).filter(
    ([name, text]) => /^_(?:display|iconUrl)/.test(name) && typeof text === 'string',
  );
  return { ...Object.fromEntries(texts), ...config, _source: 'enterprise' } as StoredServerConfig;
}
