// Starts a server that ignores SIGTERM, prints its process ids, and waits to be killed.
import { tmpdir } from 'node:os';
import { OrphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { silentLogger } from '#shared/logger.ts';
import { ConnectorInstance } from '../servers/connector-instance.ts';

const [, , command = '', ...args] = process.argv;
const instance = new ConnectorInstance({
  scope: { identityKey: 'somebody', identityVersion: 1, activationId: 'now' },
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
