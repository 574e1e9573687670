import { homedir } from 'node:os';
import path from 'node:path';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { getHostRuntimes } from '#main/lib/host-tools/runtimes/host-runtimes.ts';
import { connectorProgramFolder } from '#main/lib/mcp/markets/service/connector-programs.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import type { Dispose } from '#shared/async/disposable.ts';

/** Installers put programs here. A shell that started earlier may not know these directories yet. */
const installDirectories = [
  path.join(homedir(), '.local', 'bin'),
  '/opt/homebrew/bin',
  '/usr/local/bin',
];

/** Returns the directories of the programs that the application has installed itself. */
function listOwnDirectories(): string[] {
  return [
    ...getHostRuntimes().getPreparedHostRuntimePaths(),
    getDevizovevPath(connectorProgramFolder, 'bin'),
  ];
}

/** Lets connectors start the programs that the user can start in a terminal. */
export function followUserPath(): Dispose {
  return getMcpRuntime().service.extensions.register({
    findUserPath: async () => {
      const { getLoginShell } = await import('#main/lib/agent-engines/environment/login-shell.ts');
      const shell = getLoginShell();
      const { PATH = '' } = await shell
        .getCliShellEnvironmentAsync()
        .catch(() => shell.buildPlatformEnvironment());
      return [PATH, ...installDirectories, ...listOwnDirectories()].join(path.delimiter);
    },
  });
}
