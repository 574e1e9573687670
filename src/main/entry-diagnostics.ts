import { closeSync, constants, openSync, writeSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import path from 'node:path';
import { PRODUCT_USER_DATA_DIR_BASE } from '#shared/profile/product.ts';
import { getApplicationVersion } from './lib/config/release.ts';
import { applicationDirectory } from './lib/system/application-directory.ts';

const USER_DATA_DIAGNOSTIC_LOG = 'devizovev-userdata-diagnostics.log';

/** Without the last two, a link or a pipe that somebody has put there would be followed or waited for. */
const openFlags =
  constants.O_WRONLY |
  constants.O_APPEND |
  constants.O_CREAT |
  (constants.O_NOFOLLOW ?? 0) |
  (constants.O_NONBLOCK ?? 0);

/**
 * Tells support how a start went where the application's own folder, and so its log, may be out of reach.
 * Never fails.
 */
export function appendEntryDiagnostic(event: string, details: object = {}): void {
  const record = {
    timestamp: new Date().toISOString(),
    pid: process.pid,
    event,
    platform: process.platform,
    arch: process.arch,
    appName: PRODUCT_USER_DATA_DIR_BASE,
    appVersion: getApplicationVersion(),
    resourcesPath: path.join(applicationDirectory(), 'resources'),
    execPath: process.execPath,
    tmpdir: tmpdir(),
    homedir: homedir(),
    details,
  };
  const directories = process.platform === 'win32' ? [tmpdir()] : [tmpdir(), '/tmp'];
  for (const directory of new Set(directories.map((name) => path.resolve(name)))) {
    try {
      const file = openSync(path.join(directory, USER_DATA_DIAGNOSTIC_LOG), openFlags, 0o600);
      writeSync(file, `${JSON.stringify(record)}\n`);
      closeSync(file);
    } catch {
      // The other directory may do, and no start depends on it.
    }
  }
}
