import { accessSync, chmodSync, constants, existsSync, lstatSync, mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { PRODUCT_USER_DATA_DIR_BASE } from '#shared/profile/product.ts';

interface AutoRepairResult {
  success: boolean;
  actions: string[];
  error?: string;
}

const ownerOnly = 0o700;
const recoverableFiles = ['auth.dat', 'mcp.json', 'mcp_auth.json', 'window-settings.json'];
const log = createCategoryLogger('UserData');

/** Creates the directory if it is missing. Throws unless the user can read and write it. */
export function ensureWritableDirectory(directory: string): void {
  mkdirSync(directory, { recursive: true, mode: ownerOnly });
  accessSync(directory, constants.R_OK | constants.W_OK | constants.X_OK);
}

/** Repairs a user-data directory that is not writable. Throws `USER_DATA_NOT_WRITABLE` if that fails. */
export function ensureUserDataDirWritable(directory: string): void {
  try {
    ensureWritableDirectory(directory);
  } catch (cause) {
    if (attemptAutoRepair(directory).success) return;
    const details = { kind: 'user-data', path: directory };
    throw new CodedError('USER_DATA_NOT_WRITABLE', { details, cause });
  }
}

/** Creates missing directories and restores the owner's permissions. Never throws. */
export function attemptAutoRepair(userDataPath: string): AutoRepairResult {
  const actions: string[] = [];
  try {
    if (mkdirSync(userDataPath, { recursive: true, mode: ownerOnly })) {
      actions.push(`Created directory: ${userDataPath}`);
      log.info('Created userData directory');
    }
    if (tryRestorePermissions(userDataPath)) actions.push('Fixed directory permissions (700)');
    if (mkdirSync(PathManager.dataDirectory(userDataPath), { recursive: true, mode: ownerOnly })) {
      actions.push('Created data subdirectory');
      log.info('Created data subdirectory');
    }
    ensureWritableDirectory(userDataPath);
    log.info('Auto repair succeeded', { actions });
    return { success: true, actions };
  } catch (cause) {
    const error = errorMessage(cause);
    log.warn('Auto repair failed', { error, actions });
    return { success: false, actions, error };
  }
}

/** Finds data that an earlier version kept in the temporary directory. */
export function detectTempData(
  temporaryDirectory = tmpdir(),
  userId = process.getuid?.(),
): { path: string; hasDatabase: boolean } | undefined {
  for (const name of [PRODUCT_USER_DATA_DIR_BASE, `${PRODUCT_USER_DATA_DIR_BASE}Dev`]) {
    const candidate = path.join(temporaryDirectory, name);
    if (!existsSync(PathManager.dataDirectory(candidate))) continue;
    // Anybody can create this directory; another user's files must not be offered for copying.
    if (userId !== undefined && lstatSync(candidate).uid !== userId) continue;
    const hasDatabase = existsSync(PathManager.selectiveDatabase(candidate).path);
    if (hasDatabase) log.info('Detected temp data', { path: candidate });
    return { path: candidate, hasDatabase };
  }
  return undefined;
}

/**
 * Returns a shell command that gives the directory back to the user, for example after a start with "sudo", makes all
 * of it writable and copies temporary data into it without overwriting.
 */
export function buildFixCommand(targetPath: string, tempDataPath?: string): string {
  const target = quote(targetPath);
  const commands = [
    `sudo mkdir -p ${target}`,
    `sudo chown -R "$(whoami)" ${target}`,
    // What comes back from a read-only backup belongs to the user, who still may not write it.
    `sudo chmod -R u+rwX ${target}`,
  ];
  if (tempDataPath) {
    const files = recoverableFiles.map((name) => quote(path.join(tempDataPath, name)));
    commands.push(
      `cp -Rn ${quote(PathManager.dataDirectory(tempDataPath))} ${target}`,
      ...files.map((file) => `{ [ ! -f ${file} ] || cp -n ${file} ${target}; }`),
      `chown -R "$(whoami)" ${target}`,
    );
  }
  return commands.join(' && ');
}

/** The directory holds credentials, so the repair never opens it to other users. */
function tryRestorePermissions(directory: string): boolean {
  try {
    chmodSync(directory, ownerOnly);
    return true;
  } catch {
    return false;
  }
}

function quote(file: string): string {
  // A terminal acts on control characters even inside quotes.
  if (/\p{Cc}/u.test(file)) throw new CodedError('USER_DATA_PATH_INVALID');
  return `'${file.replaceAll("'", String.raw`'\''`)}'`;
}
