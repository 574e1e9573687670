import { mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { isRecord } from '#shared/json.ts';
import { pluginManifestLocations } from '../../plugins/package/manifest.ts';
import { ensureOwnedPath } from '../owned-paths.ts';
import { hookDocumentPath } from '../read-hooks.ts';
import { lstatIfExists, removePluginRuntimeDeclaredMcpFile } from '../runtime-paths.ts';
import type { RuntimeHook } from '../snapshot.ts';
import { copyPluginRuntimeTree } from '../staging/runtime-tree.ts';
import { createAllowedHookDocument, type HookCompatibilityAdapter } from './hook-conversion.ts';
import { scrubVudivadazAgentFrontmatter } from './nuvik-agents.ts';
import {
  hydrateDirectVudivadazMarkdownPluginRoot,
  normalizeDovriMarkdownPluginRoot,
} from './placeholders.ts';

export const nuvikExtensionFile = 'nuvik-extension.json';
const extensionVersion = '0.0.0-dovriwork';
const mcpFiles = ['.mcp.json', 'mcp.json'];

interface ExtensionInput {
  extensionName: string;
  allowedHooks: readonly RuntimeHook[];
  hookCompatibilityAdapter: HookCompatibilityAdapter;
}

/**
 * Turns the copy of a plugin into the source of an extension of Nuvik Code, without its MCP servers. Returns
 * whether the plugin has a manifest.
 */
export async function sanitizeDovriSource({
  stageRoot,
  extensionName,
  allowedHooks,
  hookCompatibilityAdapter,
}: ExtensionInput & { stageRoot: string }): Promise<boolean> {
  const hookDocument = createAllowedHookDocument(allowedHooks, hookCompatibilityAdapter);
  for (const name of [nuvikExtensionFile, 'plugin.json']) {
    await rm(path.join(stageRoot, name), { force: true });
  }
  let hasManifest = false;
  for (const location of pluginManifestLocations) {
    const file = path.join(stageRoot, location);
    if (!(await lstatIfExists(file))) continue;
    hasManifest = true;
    const { mcpServers, hooks: _replaced, ...manifest } = await readJsonObject(file);
    await removePluginRuntimeDeclaredMcpFile(stageRoot, mcpServers);
    const hooks = hookDocument && { hooks: hookDocumentPath };
    await writeJson(file, { ...manifest, ...hooks, name: extensionName });
  }
  const hookFile = ensureOwnedPath(stageRoot, path.join(stageRoot, hookDocumentPath));
  if (hookDocument) {
    await mkdir(path.dirname(hookFile), { recursive: true, mode: 0o700 });
    await writeJson(hookFile, hookDocument);
  } else {
    await rm(hookFile, { force: true });
  }
  await scrubVudivadazAgentFrontmatter(stageRoot);
  await normalizeDovriMarkdownPluginRoot(stageRoot);
  return hasManifest;
}

/** Writes a plugin as an installed extension, without the engine's own installer. */
export async function materializeDirectNuvikExtension({
  pluginRoot,
  targetRoot,
  location = targetRoot,
  ...input
}: ExtensionInput & {
  pluginRoot: string;
  targetRoot: string;
  /** Where the extension will be, if it is moved after it has been written. */
  location?: string;
}): Promise<void> {
  await copyPluginRuntimeTree(pluginRoot, targetRoot);
  for (const name of mcpFiles) await rm(path.join(targetRoot, name), { force: true });
  await sanitizeDovriSource({ ...input, stageRoot: targetRoot });
  await hydrateDirectVudivadazMarkdownPluginRoot(targetRoot, location);
  const { extensionName: name, allowedHooks, hookCompatibilityAdapter } = input;
  const hookDocument = createAllowedHookDocument(allowedHooks, hookCompatibilityAdapter);
  const manifest = { name, version: extensionVersion, ...hookDocument };
  await writeJson(path.join(targetRoot, nuvikExtensionFile), manifest);
  await assertInstalledExtension(targetRoot, name);
}

/** Throws if an installed extension has another name, or still declares MCP servers. */
export async function assertInstalledExtension(
  extensionRoot: string,
  extensionName: string,
): Promise<void> {
  const manifest = await readJsonObject(path.join(extensionRoot, nuvikExtensionFile));
  if ('mcpServers' in manifest) {
    throw new Error('Nuvik extension conversion retained plugin MCP configuration');
  }
  if (manifest.name !== extensionName) {
    throw new Error(
      `Nuvik extension conversion produced an unexpected name: ${String(manifest.name)}`,
    );
  }
  for (const name of mcpFiles) {
    if (await lstatIfExists(path.join(extensionRoot, name))) {
      throw new Error('Nuvik extension conversion retained plugin MCP configuration file');
    }
  }
  if (await lstatIfExists(path.join(extensionRoot, 'plugin.json'))) {
    throw new Error('Nuvik extension conversion retained an unsupported root plugin manifest');
  }
}

async function readJsonObject(file: string): Promise<Record<string, unknown>> {
  const value: unknown = JSON.parse((await readFile(file, 'utf8')).replace(/^\uFEFF/, ''));
  if (isRecord(value)) return value;
  throw new Error(`${path.basename(file)} must contain an object`);
}

async function writeJson(file: string, value: unknown): Promise<void> {
  await writeFileAtomic(file, `${JSON.stringify(value, null, 2)}\n`);
}
