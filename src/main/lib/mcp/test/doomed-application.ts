// Starts a server that ignores SIGTERM, prints its process ids, and waits to be killed.
import { tmpdir } from 'node:os';
import { installLocalIdentitySource } from '#main/auth/identity/scope.ts';
import { OrphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { silentLogger } from '#shared/logger.ts';
import { ConnectorInstance } from '../servers/connector-instance.ts';

const scope = { identityKey: 'somebody', identityVersion: 1, activationId: 'now' };
installLocalIdentitySource({
  activeScope: scope,
  pausedScope: undefined,
  requireScope: () => scope,
  waitForScope: async () => {},
});
const [, , command = '', ...args] = process.argv;
const instance = new ConnectorInstance({
  scope,
  record: {
    schemaVersion: 1,
    connectorId: 'one',
    name: 'server',
    displayName: 'server',
    source: 'custom',
    enabled: true,
    configRevision: 1,
    config: { command, args },
  },
  environment: { fetch, watchdog: new OrphanWatchdog(), workingDirectory: tmpdir },
  onChanged() {},
  log: silentLogger,
});
const { content } = await instance.callTool('processes', {}, new AbortController().signal);
console.log(JSON.stringify(content));
