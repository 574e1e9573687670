import { lstat, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { isStorageTaskId, makePrivateDirectory, resolveHarnessStorage } from './harness-storage.ts';

const OPENCODE_MANAGED_CONFIG_DIR_NAME = 'xdg-config/opencode';
const OPENCODE_PLUGIN_SDK_PACKAGE = '@opencode-ai/plugin';
const snapshotIdPattern = /^([^/]+)\/([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/;

class OpenCodeConfigTransportError extends CodedError {
  constructor() {
    super('OPENCODE_SNAPSHOT_ID_INVALID', {
      message: 'Invalid OpenCode configuration snapshot identifier',
    });
  }
}

export function snapshotFile(configurationDir: string, uuid: string): string {
  return path.join(configurationDir, 'launch-config', `${uuid}.json`);
}

/** Returns the file of a snapshot id, which reads "task/uuid". Throws for any other text. */
export function resolveSnapshot(snapshotId: string, agentDataPath = getDevizovevPath): string {
  const [, taskId = '', uuid = ''] = snapshotIdPattern.exec(snapshotId) ?? [];
  if (!isStorageTaskId(taskId)) throw new OpenCodeConfigTransportError();
  const { configurationDir } = resolveHarnessStorage('opencode', taskId, agentDataPath);
  return snapshotFile(configurationDir, uuid);
}

/** Removes a snapshot, but never a link or what lies behind one. Returns false if that failed. */
export async function releaseOpenCodeConfiguration(
  snapshotId: string,
  { agentDataPath = getDevizovevPath, log = createCategoryLogger('Engine') } = {},
): Promise<boolean> {
  try {
    const file = resolveSnapshot(snapshotId, agentDataPath);
    const isRegular =
      (await lstat(path.dirname(file))).isDirectory() && (await lstat(file)).isFile();
    if (isRegular) await rm(file, { force: true });
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return true;
    log.warn('OpenCode configuration recovery cleanup failed', { errorCode: errorCode(error) });
    return false;
  }
}

/** Makes OpenCode's plugin package look installed, so that it downloads nothing when it starts. */
export async function seedOpenCodeManagedNpmDirectory(
  configurationDir: string,
  log = createCategoryLogger('Engine'),
): Promise<void> {
  const directory = path.join(configurationDir, OPENCODE_MANAGED_CONFIG_DIR_NAME);
  const dependencies = { [OPENCODE_PLUGIN_SDK_PACKAGE]: '*' };
  const json = (value: object): string => `${JSON.stringify(value, null, 2)}\n`;
  const files = {
    'package.json': json({ private: true, dependencies }),
    'package-lock.json': json({
      lockfileVersion: 3,
      requires: true,
      packages: { '': { dependencies } },
    }),
    '.npmrc': 'offline=true\n',
  };
  try {
    await makePrivateDirectory(path.join(directory, 'node_modules'));
    for (const [name, text] of Object.entries(files)) {
      const file = path.join(directory, name);
      const current = await readFile(file, 'utf8').catch(() => undefined);
      if (current !== text) await writeFileAtomic(file, text);
    }
  } catch (error) {
    log.warn(
      'Failed to seed OpenCode managed npm directory; plugin SDK install may block session start',
      { errorName: error instanceof Error ? error.name : typeof error },
    );
  }
}
