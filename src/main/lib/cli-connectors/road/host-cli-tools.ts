import { homedir } from 'node:os';
import path from 'node:path';
import { getToolBinary } from '#main/lib/extensions/enterprise/developer-cli/tool-location.ts';
import { isExecutable } from '#platform/system/is-executable.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { buildHostCliDiscoveryEnv } from '../attribution/product-environment.ts';
import { runCli } from './run-cli.ts';
import { registerCliTransport } from './transports.ts';

/** The organisation's own tools. Some are installed by the application, others by the user. */
export const hostCliTools = ['xepo', 'zrv', 'jorl-kit', 'zibo'];

/** Offers the tools to the agent as soon as they are installed. */
export function registerHostCliTools(register = registerCliTransport): Dispose {
  const disposals = hostCliTools.map((command) =>
    register({
      toolName: `${command.replace('-', '_')}_bash`,
      description: `Runs ${command} for the agent's shell.`,
      commands: () => (findManagedBinary(command) ? [command] : []),
      run: ({ args, env, ...options }) =>
        runCli(findManagedBinary(command) ?? command, args, {
          ...options,
          env: { ...env, ...buildHostCliDiscoveryEnv() },
        }),
    }),
  );
  return () => disposeAll(disposals);
}

/**
 * Returns the path of an installed tool, first of the one that the application has installed. `NUVIKWORK_ZRV_PATH` and its
 * like name another place.
 */
function findManagedBinary(command: string): string | undefined {
  const override = process.env[`NUVIKWORK_${command.replace('-', '_').toUpperCase()}_PATH`];
  const name = process.platform === 'win32' ? `${command}.exe` : command;
  const places = [getToolBinary(command), path.join(homedir(), '.local/bin', name)];
  return (override ? [override] : places).find(isExecutable);
}
