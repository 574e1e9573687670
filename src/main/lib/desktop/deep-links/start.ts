import { homedir } from 'node:os';
import path from 'node:path';
import { getStartCommand } from '#main/lib/config/install-layout.ts';
import { getInstallation } from '#main/lib/config/release.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { deepLinks } from './deep-links.ts';
import { registerLinkScheme } from './register-scheme.ts';

/** Lets links in other programs open the application. */
export async function startLinkRegistration(): Promise<void> {
  const { env, platform } = process;
  const dataHome = env.XDG_DATA_HOME || path.join(homedir(), '.local/share');
  const directory = applicationDirectory();
  await registerLinkScheme({
    platform,
    applicationsFolder: path.join(dataHome, 'applications'),
    scheme: deepLinks.scheme,
    icon: path.join(directory, 'resources/icons/tray.png'),
    command: getStartCommand(getInstallation()),
    runProgram,
    log: createCategoryLogger('DeepLinks'),
  });
}
