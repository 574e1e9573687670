import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { isRecord } from '#shared/json.ts';
import { pluginMcpFileName, readPluginMcpFile } from './connectors.ts';

/**
 * Replaces the server entries of the plugin's `.mcp.json` by the user's entries of the same names. The steps of a
 * guided setup always come from the plugin.
 */
export async function mergePluginMcpJsonWithUserConfig(
  pluginDir: string,
  userServers: Readonly<Record<string, unknown>>,
): Promise<void> {
  if (Object.keys(userServers).length === 0) return;
  const content = await readPluginMcpFile(pluginDir);
  if (!content) return;
  const servers = Object.entries(content.mcpServers).map(([name, entry]) => {
    const own = Object.hasOwn(userServers, name) ? userServers[name] : undefined;
    if (!isRecord(own)) return [name, entry];
    const { _setup: _userSetup, ...settings } = own;
    const setup = isRecord(entry) && '_setup' in entry ? { _setup: entry._setup } : {};
    return [name, { ...settings, ...setup }];
  });
  const merged = { ...content, mcpServers: Object.fromEntries(servers) };
  const file = path.join(pluginDir, pluginMcpFileName);
  // The user's entries can hold credentials, so only the user may read the file.
  await writeFileAtomic(file, JSON.stringify(merged, null, 2), { mode: 0o600 });
}
