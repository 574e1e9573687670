import { lstat, mkdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { ENGINE_MODES } from '../availability/engine-modes.ts';

export interface HarnessStorage {
  storageRoot: string;
  configurationDir: string;
  homeDir: string;
  /** Points the engine at this storage. */
  environment: Record<string, string>;
}

export function isStorageTaskId(id: string): boolean {
  return /^[\w-]{1,128}$/.test(id) && !/^(?:con|prn|aux|nul|(?:com|lpt)[1-9])$/i.test(id);
}

/** Returns the id of the storage that engines have for a task's guests. They may read there what they have stored. */
export function guestStorageId(taskId: string): string {
  return `${taskId}-guests`;
}

function previewRoot(): string {
  return path.join(tmpdir(), 'devizovev-agent-sdk');
}

/** Returns where an engine keeps its files for a task, or a temporary place without one. Creates nothing. */
export function resolveHarnessStorage(
  engine: string,
  taskId = '',
  agentDataPath = getDevizovevPath,
): HarnessStorage {
  const id = taskId.trim();
  if (id && !isStorageTaskId(id)) {
    throw new Error('Invalid harness task ID for configuration directory');
  }
  const storageRoot = id
    ? agentDataPath('.harness', engine)
    : path.join(previewRoot(), engine, `preview-${process.pid}`);
  const configurationDir = path.join(storageRoot, 'config', id);
  const homeDir = path.join(configurationDir, 'home');
  // The database holds the task's whole history, so it must go when the task's directory does.
  const database = path.join(configurationDir, 'nuvikwork', 'nuvikwork.db');
  const environment: Record<string, string> =
    engine === 'vudivadaz'
      ? { NUVIK_HOME: homeDir, NUVIK_RUNTIME_DIR: storageRoot }
      : {
          XDG_DATA_HOME: storageRoot,
          XDG_STATE_HOME: path.join(storageRoot, 'xdg-state'),
          XDG_CONFIG_HOME: path.join(configurationDir, 'xdg-config'),
          XDG_CACHE_HOME: path.join(storageRoot, 'xdg-cache'),
          NUVIKWORK_TEST_HOME: homeDir,
          OPENCODE_TEST_HOME: homeDir,
          NUVIKWORK_DB: database,
          OPENCODE_DB: database,
        };
  return { storageRoot, configurationDir, homeDir, environment };
}

/** Deletes what the engines have stored for a task. None of them may still be running for it. */
export async function removeHarnessStorage(
  taskId: string,
  agentDataPath = getDevizovevPath,
): Promise<void> {
  // No engine has started for such an id, and an empty one would name the temporary storage.
  if (!isStorageTaskId(taskId)) return;
  for (const engine of Object.keys(ENGINE_MODES)) {
    for (const id of [taskId, guestStorageId(taskId)]) {
      const { configurationDir } = resolveHarnessStorage(engine, id, agentDataPath);
      await rm(configurationDir, { recursive: true, force: true, maxRetries: 5 });
    }
  }
}

export async function makePrivateDirectory(directory: string): Promise<void> {
  await mkdir(directory, { recursive: true, mode: 0o700 });
}

/** Creates the storage. Throws if its place in the shared temporary directory is open to another user. */
export async function createHarnessStorage(storage: HarnessStorage): Promise<void> {
  const shared = previewRoot();
  if (storage.storageRoot.startsWith(shared + path.sep)) {
    await makePrivateDirectory(shared);
    const found = await lstat(shared);
    // Windows has no user ids, and its temporary directory is the user's own.
    const isExposed = process.getuid && (found.uid !== process.getuid() || found.mode & 0o077);
    if (!found.isDirectory() || isExposed) throw new Error(`${shared} is not a private directory`);
  }
  await makePrivateDirectory(storage.homeDir);
}
