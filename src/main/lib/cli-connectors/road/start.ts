import path from 'node:path';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { commandDirectory } from '#main/lib/host-tools/registry/relay-protocol.ts';
import { shellExecutionService } from '#main/lib/host-tools/shell/service/shell-execution-service.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { permissionModeService } from '#main/lib/permissions/permission-mode-service.ts';
import { registerDispatchers } from '#main/lib/permissions/relayed-command.ts';
import { getTurnMode } from '#main/lib/permissions/turn-mode.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { registerHostCliTools } from './host-cli-tools.ts';
import { createRelayOpener, listDispatchers } from './relays.ts';

/** Lets the agent's shell call the registered command-line tools. */
export function startCliRelays(): Dispose {
  const directory = getDevizovevPath(...commandDirectory);
  const open = createRelayOpener({
    runtime: getMcpRuntime(),
    directory,
    shim: path.join(applicationDirectory(), 'resources/cli-connectors/cli-shim'),
    hasFullAccess: (policy) =>
      getTurnMode(policy, permissionModeService.getState().mode) === 'full_access',
  });
  const disposals = [
    shellExecutionService.useRelays(open),
    registerDispatchers((policy) => listDispatchers(directory, policy)),
    registerHostCliTools(),
  ];
  return () => disposeAll(disposals);
}
