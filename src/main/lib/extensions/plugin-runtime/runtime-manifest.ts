import { readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { pluginManifestLocations } from '../plugins/package/manifest.ts';
import {
  isMissingPathError,
  PluginRuntimePathError,
  resolvePluginRuntimeContainedPath,
} from './runtime-paths.ts';

export interface RuntimeManifest {
  /** Empty if the plugin has no manifest or an unusable one. */
  manifest: Record<string, unknown>;
  manifestPath?: string;
  error?: string;
  /** True if the manifest is a link that leads out of the plugin. */
  pathEscaped?: boolean;
}

export interface ExcludedMcpContribution {
  pluginId: string;
  kind: 'mcp';
  source: 'dot-mcp-json' | 'mcp-json' | 'manifest';
  count: number;
}

const mcpFiles = [
  ['.mcp.json', 'dot-mcp-json'],
  ['mcp.json', 'mcp-json'],
] as const;

/** Reads a plugin's manifest. Never throws. */
export async function readManifest(pluginRoot: string): Promise<RuntimeManifest> {
  for (const location of pluginManifestLocations) {
    try {
      const manifestPath = await resolvePluginRuntimeContainedPath(pluginRoot, location);
      const text = await readFile(manifestPath, 'utf8');
      const manifest: unknown = JSON.parse(text.replace(/^\uFEFF/, ''));
      if (isRecord(manifest)) return { manifest, manifestPath };
      throw new Error('plugin.json must contain an object');
    } catch (error) {
      if (isMissingPathError(error)) continue;
      const pathEscaped = error instanceof PluginRuntimePathError;
      return { manifest: {}, error: errorMessage(error), pathEscaped };
    }
  }
  return { manifest: {} };
}

/**
 * Lists the MCP servers that a plugin declares. Engines never get them from the plugin: they are connectors, and
 * reach engines through the gateway.
 */
export async function detectExcludedMcpContributions({
  pluginId,
  rootPath,
  manifest,
}: {
  pluginId: string;
  rootPath: string;
  manifest: Record<string, unknown>;
}): Promise<ExcludedMcpContribution[]> {
  const found: ExcludedMcpContribution[] = [];
  const add = (source: ExcludedMcpContribution['source'], count: number): void => {
    found.push({ pluginId, kind: 'mcp', source, count });
  };
  for (const [name, source] of mcpFiles) {
    try {
      const file = await resolvePluginRuntimeContainedPath(rootPath, path.join(rootPath, name));
      if ((await stat(file)).isFile()) add(source, 1);
    } catch (error) {
      if (!isMissingPathError(error)) throw error;
    }
  }
  const { mcpServers } = manifest;
  if (isRecord(mcpServers)) add('manifest', Object.keys(mcpServers).length);
  if (typeof mcpServers === 'string' && mcpServers.trim()) add('manifest', 1);
  return found;
}
