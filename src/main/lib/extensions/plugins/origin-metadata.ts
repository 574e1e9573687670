import { readFile } from 'node:fs/promises';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, type JsonValue } from '#shared/json.ts';
import type { PluginEnterpriseOrigin, PluginShareOrigin } from '#shared/plugins/plugin-records.ts';
import {
  findPluginManifest,
  parseManifest,
  type PluginManifest,
  writeManifest,
} from './package/manifest.ts';

const log = createCategoryLogger('Plugins');

const enterpriseFields = [
  'ecosystemResourceId',
  'collectionId',
  'orgId',
  'marketVersion',
  'installedAt',
] as const;

/** Records where a shared plugin comes from. A failure is only logged, because the plugin works without it. */
export async function writePluginShareMetadata(
  pluginDir: string,
  { shareId, extensionId }: PluginShareOrigin,
): Promise<void> {
  try {
    const file = await findPluginManifest(pluginDir);
    if (!file) return;
    const manifest = requireManifest(await readFile(file, 'utf8'));
    const dovriShare = { type: 'plugin', shareId, extensionId };
    await writeManifest(file, { ...manifest, dovriShare }, '\n');
  } catch (error) {
    log.warn('Failed to write plugin share metadata', { pluginDir, error: errorMessage(error) });
  }
}

export function parsePluginEnterpriseMetadata(value: unknown): PluginEnterpriseOrigin | undefined {
  if (!isRecord(value) || value.type !== 'plugin' || typeof value.pluginId !== 'string') {
    return undefined;
  }
  const texts = enterpriseFields.flatMap((field) =>
    typeof value[field] === 'string' ? [[field, value[field]]] : [],
  );
  return { pluginId: value.pluginId, ...Object.fromEntries(texts) };
}

/**
 * Marks a plugin as the organisation's. Throws if it cannot, because an unmarked plugin would outlive the
 * organisation's permission to use it. Call it before the plugin is put in place.
 */
export async function writePluginEnterpriseMetadata(
  pluginDir: string,
  origin: PluginEnterpriseOrigin,
): Promise<void> {
  try {
    const file = await findPluginManifest(pluginDir);
    if (!file) throw new Error('Plugin package is missing plugin.json');
    const manifest = requireManifest(await readFile(file, 'utf8'));
    const dovriEnterprise = { type: 'plugin', source: 'enterprise-market', ...origin };
    await writeManifest(file, { ...manifest, dovriEnterprise }, '\n');
  } catch (error) {
    log.warn('Failed to write plugin enterprise metadata', {
      pluginDir,
      error: errorMessage(error),
    });
    throw error;
  }
}

interface CustomizationOptions {
  setupState?: JsonValue;
  clearVersion?: boolean;
}

/** Records in a customised copy which plugin it was made from. */
export async function writeCustomizedPluginOrigin(
  pluginDir: string,
  origin: { displayName: string; folderName: string },
  { setupState, clearVersion = false }: CustomizationOptions = {},
): Promise<void> {
  await updateCustomized(pluginDir, ({ version, ...manifest }) => ({
    ...manifest,
    ...(!clearVersion && version !== undefined && { version }),
    customizedFrom: origin.displayName,
    nuvikworkUsageOrigin: 'created',
    customizedFromFolderName: origin.folderName,
    ...(setupState !== undefined && { customizedSetupState: setupState }),
  }));
}

export async function writeCustomizedPluginSetupState(
  pluginDir: string,
  state: JsonValue,
): Promise<void> {
  await updateCustomized(pluginDir, (manifest) => ({ ...manifest, customizedSetupState: state }));
}

async function updateCustomized(
  pluginDir: string,
  change: (manifest: PluginManifest) => PluginManifest,
): Promise<void> {
  const file = await findPluginManifest(pluginDir);
  if (!file) throw new Error(`Customized plugin manifest not found: ${pluginDir}`);
  const manifest = parseManifest(await readFile(file, 'utf8'));
  if (!manifest) throw new Error(`Customized plugin manifest is invalid: ${pluginDir}`);
  await writeManifest(file, change(manifest));
}

function requireManifest(text: string): PluginManifest {
  const manifest = parseManifest(text);
  if (!manifest) throw new Error('Invalid plugin.json format');
  return manifest;
}
