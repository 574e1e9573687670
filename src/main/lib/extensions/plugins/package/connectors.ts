import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { isRecord } from '#shared/json.ts';
import type { PluginConnectorRecord } from '#shared/plugins/plugin-records.ts';
import { findDeclaredPath } from './declared-paths.ts';
import { findPluginManifest, parseManifest, type PluginManifest } from './manifest.ts';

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

/**
 * Returns the plugin's servers in the form of its `.mcp.json`, or undefined if it has none. Published packages also
 * write that file without `mcpServers` around the servers, or name them in the manifest.
 */
export async function readPluginMcpFile(pluginDir: string): Promise<PluginMcpFile | undefined> {
  const manifestFile = await findPluginManifest(pluginDir).catch(() => undefined);
  const { mcpServers: declared } = (manifestFile && (await readJsonFile(manifestFile))) || {};
  const files = [...listServerFiles(pluginDir, declared), path.join(pluginDir, pluginMcpFileName)];
  const documents = (await Promise.all(files.map(readJsonFile))).filter(
    (each) => each !== undefined,
  );
  const found = [...(isRecord(declared) ? [declared] : []), ...documents.flatMap(listServers)];
  if (found.length === 0) return undefined;
  const others = documents.filter((document) => 'mcpServers' in document);
  return { ...others.at(-1), mcpServers: Object.assign({}, ...found) as Record<string, unknown> };
}

/** Returns the files inside the plugin that a manifest's `mcpServers` names. */
export function listServerFiles(pluginDir: string, declared: unknown): string[] {
  const names = [declared].flat().filter((entry) => typeof entry === 'string');
  return names
    .filter((name) => name.endsWith('.json'))
    .flatMap((name) => findDeclaredPath(pluginDir, name)?.fullPath ?? []);
}

function listServers(document: Record<string, unknown>): Record<string, unknown>[] {
  if ('mcpServers' in document) return isRecord(document.mcpServers) ? [document.mcpServers] : [];
  return Object.values(document).every(isRecord) ? [document] : [];
}

async function readJsonFile(file: string): Promise<Record<string, unknown> | undefined> {
  return parseManifest(await readFile(file, 'utf8').catch(() => ''));
}

function readText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
