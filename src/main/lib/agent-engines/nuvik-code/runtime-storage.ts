import { utimes } from 'node:fs/promises';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { AgentDefinition } from '#platform/agent-sdk/options.ts';
import type { NuvikSystemDefaults } from '#shared/agent-engines/nuvik-code.ts';
import { makePrivateDirectory, resolveHarnessStorage } from '../harness-storage/harness-storage.ts';
import { cleanupVudivadazSettingsSnapshots, writeVudivadazSettings } from './settings-files.ts';
import { writeVudivadazSubAgents } from './sub-agents.ts';

const VUDIVADAZ_SYSTEM_DEFAULTS_CONTENT = JSON.stringify({
  contextWindow: 128_000,
  maxOutputTokens: 8192,
} satisfies NuvikSystemDefaults);

/** Holds the snapshot that this process used last, by configuration directory. */
const previousSnapshots = new Map<string, string>();

/** Writes the settings and sub-agents of one launch. The result says which of them could be written. */
export async function prepareVudivadazRuntimeStorage(
  taskId: string | undefined,
  settingsKey: string,
  settingsText: string,
  agents: Readonly<Record<string, AgentDefinition>>,
  storage = resolveHarnessStorage('vudivadaz', taskId),
) {
  const { homeDir: nuvikHome, storageRoot: runtimeDir, configurationDir } = storage;
  const settingsDir = path.join(configurationDir, 'system-settings');
  const settingsPath = path.join(settingsDir, `${settingsKey}.json`);
  // Settings files are never overwritten, so a release with other defaults needs another name.
  const defaultsKey = sha256Hex(VUDIVADAZ_SYSTEM_DEFAULTS_CONTENT).slice(0, 12);
  const systemDefaultsPath = path.join(settingsDir, `system-defaults-${defaultsKey}.json`);
  await makePrivateDirectory(nuvikHome);
  await makePrivateDirectory(runtimeDir);
  const settingsWritten =
    (await writeVudivadazSettings(settingsPath, settingsText)) &&
    (await writeVudivadazSettings(systemDefaultsPath, VUDIVADAZ_SYSTEM_DEFAULTS_CONTENT));
  const subAgentsWritten = settingsWritten && (await writeVudivadazSubAgents(nuvikHome, agents));
  if (subAgentsWritten) {
    const now = new Date();
    const used = [configurationDir, settingsPath, systemDefaultsPath];
    await Promise.allSettled(used.map((entry) => utimes(entry, now, now)));
    await cleanupVudivadazSettingsSnapshots(
      settingsDir,
      settingsPath,
      previousSnapshots.get(configurationDir),
    );
    previousSnapshots.set(configurationDir, settingsPath);
  }
  return {
    nuvikHome,
    runtimeDir,
    settingsPath,
    systemDefaultsPath,
    settingsWritten,
    subAgentsWritten,
  };
}
