import { homedir } from 'node:os';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { deepLinks } from './deep-links.ts';
import { registerLinkScheme } from './register-scheme.ts';

/** Lets links in other programs open the application. */
export async function startLinkRegistration(): Promise<void> {
  const { env, platform, execPath } = process;
  const dataHome = env.XDG_DATA_HOME || path.join(homedir(), '.local/share');
  const directory = applicationDirectory();
  await registerLinkScheme({
    platform,
    applicationsFolder: path.join(dataHome, 'applications'),
    scheme: deepLinks.scheme,
    icon: path.join(directory, 'resources/icons/tray.png'),
    // This script also starts the local services if the application is not running yet.
    command: [execPath, path.join(directory, 'scripts/run.mjs')],
    runProgram,
    log: createCategoryLogger('DeepLinks'),
  });
}
