import { mkdir, readdir, rm, stat, utimes } from 'node:fs/promises';
import path from 'node:path';
import { nuvikHookAdapter } from '#main/lib/extensions/plugin-runtime/conversions/hook-conversion.ts';
import { restoreVudivadazAgentLifecycleFields } from '#main/lib/extensions/plugin-runtime/conversions/nuvik-agents.ts';
import {
  assertInstalledExtension,
  materializeDirectNuvikExtension,
  sanitizeDovriSource,
} from '#main/lib/extensions/plugin-runtime/conversions/nuvik-extension.ts';
import type {
  PluginRuntimeSnapshot,
  RuntimePlugin,
} from '#main/lib/extensions/plugin-runtime/snapshot.ts';
import {
  copyPluginRuntimeTree,
  digestPluginTree,
} from '#main/lib/extensions/plugin-runtime/staging/runtime-tree.ts';
import { resolvePluginManifestStagingPolicy } from '#main/lib/extensions/plugin-runtime/staging/staging-policy.ts';
import { installDirectory } from '#main/lib/extensions/skills/skill-directories.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { NuvikSettings } from '#shared/agent-engines/nuvik-code.ts';
import { extensionsDirectory } from './contract.ts';
import { installVudivadazExtension } from './extension-installer.ts';

type InstalledExtension = NuvikSettings['extensions'][number];
type Snapshot = Pick<PluginRuntimeSnapshot, 'plugins' | 'agents'>;

interface Deps {
  /** A program that a deployment provides in place of ours installs extensions itself. */
  installer?: typeof installVudivadazExtension;
}

const unusedExtensionAgeMs = 24 * 60 * 60_000;
const installations = new KeyedMutex();

function findInstaller(): Deps['installer'] {
  return process.env.ENGINE_LOCAL_MANIFEST?.trim() ? installVudivadazExtension : undefined;
}

/**
 * Installs the plugins into a home of Nuvik Code, and returns those that are there. Each version of a plugin has a
 * directory of its own, because the conversations of a task share the home.
 */
export async function installPluginExtensions(
  { plugins, agents }: Snapshot,
  nuvikHome: string,
  { installer = findInstaller() }: Deps = {},
): Promise<InstalledExtension[]> {
  return installations.run(nuvikHome, async () => {
    const installed: InstalledExtension[] = [];
    for (const plugin of plugins) {
      const own = agents.filter(({ pluginId }) => pluginId === plugin.pluginId);
      try {
        const name = await install({ plugin, agents: own, nuvikHome, installer });
        installed.push({ name, packageName: plugin.packageName });
      } catch (error) {
        createCategoryLogger('Engine').warn('Failed to install a plugin as an extension', {
          folderName: plugin.folderName,
          error: errorMessage(error),
        });
      }
    }
    await removeUnusedExtensions(
      nuvikHome,
      installed.map(({ name }) => name),
    );
    return installed;
  });
}

interface Installation extends Deps {
  plugin: RuntimePlugin;
  agents: PluginRuntimeSnapshot['agents'];
  nuvikHome: string;
}

async function install({ plugin, agents, nuvikHome, installer }: Installation): Promise<string> {
  const digest = await digestPluginTree(plugin.rootPath);
  const readable = plugin.folderName
    .replaceAll(/[^A-Za-z0-9.-]+/g, '-')
    .replace(/^[^A-Za-z0-9]+/, '');
  const extensionName = [readable.slice(0, 80), digest.slice(0, 12)].filter(Boolean).join('-');
  const extensionRoot = path.join(extensionsDirectory(nuvikHome), extensionName);
  const isInstalled = await assertInstalledExtension(extensionRoot, extensionName).then(
    () => true,
    () => false,
  );
  if (isInstalled) {
    // `removeUnusedExtensions` goes by the time of the last use.
    const now = new Date();
    await utimes(extensionRoot, now, now);
    return extensionName;
  }
  // The host runs the hooks of plugins for every engine, so the extension has none.
  const input = {
    extensionName,
    allowedHooks: [],
    hookCompatibilityAdapter: nuvikHookAdapter,
  };
  await mkdir(extensionsDirectory(nuvikHome), { recursive: true, mode: 0o700 });
  await rm(extensionRoot, { recursive: true, force: true });
  if (installer) {
    await withTemporaryDirectory('nuvik-extension-', async (directory) => {
      const stageRoot = path.join(directory, extensionName);
      const policy = await resolvePluginManifestStagingPolicy(plugin);
      await copyPluginRuntimeTree(plugin.rootPath, stageRoot, policy);
      await sanitizeDovriSource({ ...input, stageRoot });
      await installer({ sourceRoot: stageRoot, nuvikHome });
    });
    await assertInstalledExtension(extensionRoot, extensionName);
    await restoreVudivadazAgentLifecycleFields({ extensionRoot, agents });
    return extensionName;
  }
  const { rootPath: pluginRoot } = plugin;
  await installDirectory(extensionRoot, async (targetRoot) => {
    const direct = { ...input, pluginRoot, targetRoot, location: extensionRoot };
    await materializeDirectNuvikExtension(direct);
    await restoreVudivadazAgentLifecycleFields({ extensionRoot: targetRoot, agents });
  });
  return extensionName;
}

/** Another conversation may still use an earlier version, but not for days. */
async function removeUnusedExtensions(nuvikHome: string, used: readonly string[]): Promise<void> {
  const root = extensionsDirectory(nuvikHome);
  for (const name of await readdir(root).catch(() => [])) {
    if (used.includes(name)) continue;
    const directory = path.join(root, name);
    const age =
      Date.now() - ((await stat(directory).catch(() => undefined))?.mtimeMs ?? Date.now());
    if (age > unusedExtensionAgeMs) await rm(directory, { recursive: true, force: true });
  }
}
