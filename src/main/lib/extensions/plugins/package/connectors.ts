import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { isRecord, parseJson } from '#shared/json.ts';
import type { PluginConnectorRecord } from '#shared/plugins/plugin-records.ts';
import type { PluginManifest } from './manifest.ts';

export const pluginMcpFileName = '.mcp.json';
/** Matches the names of variables, headers and parameters that usually hold a secret. */
export const secretName = /key|token|secret|passw|credential|authorization/i;

/** Ids that are random or encoded are not shown as names. */
const readableId =
  /^(?=.*[\p{L}])(?![\da-f]{16,}$)(?![\da-f-]{36}$)[\p{L}\p{Nd}][\p{L}\p{Nd} ._-]{0,63}$/iu;

/** Returns the connectors that a manifest declares, or undefined. */
export function parseConnectors(value: unknown): PluginConnectorRecord[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const connectors = value.flatMap((entry: unknown): PluginConnectorRecord[] => {
    if (!isRecord(entry) || typeof entry.id !== 'string') return [];
    const { id, name, category, required } = entry;
    return [
      {
        id,
        name: typeof name === 'string' && name.trim() !== '' ? name : id,
        category: typeof category === 'string' ? category : undefined,
        required: required === true,
      },
    ];
  });
  return connectors.length > 0 ? connectors : undefined;
}

/** Returns one connector for each server in the plugin's `.mcp.json`, or undefined. */
export async function autoDiscoverConnectorsFromMcpJson(
  pluginDir: string,
): Promise<PluginConnectorRecord[] | undefined> {
  const servers = (await readPluginMcpFile(pluginDir))?.mcpServers ?? {};
  const connectors = Object.keys(servers).map((id) => ({ id, name: id, required: false }));
  return connectors.length > 0 ? connectors : undefined;
}

/** Returns the plugin's connectors, whichever file declares them. */
export async function readPluginConnectors(
  pluginDir: string,
  manifest: PluginManifest,
): Promise<PluginConnectorRecord[]> {
  return (
    parseConnectors(manifest.connectors) ??
    (await autoDiscoverConnectorsFromMcpJson(pluginDir)) ??
    []
  );
}

/** Returns the connectors of a manifest for the preview of a plugin that is not installed. */
export function collectConnectorPreview(
  manifest: PluginManifest,
): { name: string; requiresSetup: boolean }[] {
  const connectors: unknown[] = Array.isArray(manifest.connectors) ? manifest.connectors : [];
  return connectors.flatMap((entry) => {
    if (!isRecord(entry)) return [];
    const name = readText(entry.name) || readText(entry.id);
    if (!name || (!readText(entry.name) && !readableId.test(name))) return [];
    return [{ name, requiresSetup: entry.required === true || entry.requiresSetup === true }];
  });
}

export interface PluginMcpFile extends Record<string, unknown> {
  mcpServers: Record<string, unknown>;
}

/** Returns the content of the plugin's `.mcp.json`, or undefined if it is missing or invalid. */
export async function readPluginMcpFile(pluginDir: string): Promise<PluginMcpFile | undefined> {
  const text = await readFile(path.join(pluginDir, pluginMcpFileName), 'utf8').catch(() => '');
  const content = parseJson(text);
  if (!isRecord(content) || !isRecord(content.mcpServers)) return undefined;
  return { ...content, mcpServers: content.mcpServers };
}

function readText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
