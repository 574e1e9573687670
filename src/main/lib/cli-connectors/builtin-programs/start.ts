import path from 'node:path';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { runCli } from '../road/run-cli.ts';
import { registerCliTransport } from '../road/transports.ts';
import { BuiltinPrograms } from './builtin-programs.ts';

/** Offers the programs that ship with the application to the agent's shell, as soon as they have been checked. */
export function startBuiltinPrograms(): Dispose {
  const programs = new BuiltinPrograms({
    resources: path.join(applicationDirectory(), 'resources/builtin-bins'),
    directory: getDevizovevPath('bin', 'ext'),
    log: createCategoryLogger('CliConnectors'),
  });
  void programs.initialize();
  return registerCliTransport({
    toolName: 'nuvikwork_cli_bash',
    description: 'Runs a command-line program of the application.',
    commands: () => programs.list(),
    run: ({ command, args, ...options }) => runCli(programs.find(command)!, args, options),
  });
}
