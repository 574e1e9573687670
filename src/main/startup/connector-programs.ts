import { homedir } from 'node:os';
import path from 'node:path';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import type { Dispose } from '#shared/async/disposable.ts';

/** Installers put programs here. A shell that started earlier may not know these directories yet. */
const installDirectories = [
  path.join(homedir(), '.local', 'bin'),
  '/opt/homebrew/bin',
  '/usr/local/bin',
];

/** Lets connectors start the programs that the user can start in a terminal. */
export function followUserPath(): Dispose {
  return getMcpRuntime().service.extensions.register({
    findUserPath: async () => {
      const { getLoginShell } = await import('#main/lib/agent-engines/environment/login-shell.ts');
      const shell = getLoginShell();
      const { PATH = '' } = await shell
        .getCliShellEnvironmentAsync()
        .catch(() => shell.buildPlatformEnvironment());
      return [PATH, ...installDirectories].join(path.delimiter);
    },
  });
}
