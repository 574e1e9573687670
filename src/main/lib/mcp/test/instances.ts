import { randomUUID } from 'node:crypto';
import { onTestFinished } from 'vitest';
import { OrphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { silentLogger } from '#shared/logger.ts';
import type { McpServerConfig } from '#shared/mcp/server-config.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { ConnectorInstance } from '../servers/connector-instance.ts';

/** Creates a connector instance that is closed when the test ends. */
export function openInstance(config: McpServerConfig): ConnectorInstance {
  const directory = temporaryDirectory();
  onTestFinished(installTestIdentity());
  const instance = new ConnectorInstance({
    scope: testIdentityScope(),
    record: {
      schemaVersion: 1,
      connectorId: randomUUID(),
      name: 'server',
      displayName: 'server',
      source: 'custom',
      enabled: true,
      configRevision: 1,
      config,
    },
    environment: {
      fetch: globalThis.fetch,
      watchdog: new OrphanWatchdog(),
      workingDirectory: () => directory,
    },
    onChanged() {},
    log: silentLogger,
  });
  onTestFinished(() => instance.close());
  return instance;
}

/** Calls a tool and returns the text of its result. */
export async function say(
  instance: ConnectorInstance,
  tool: string,
  input: Record<string, unknown> = {},
  signal = new AbortController().signal,
): Promise<string> {
  const { content } = await instance.callTool(tool, input, signal);
  return content.map((block) => (block.type === 'text' ? block.text : '')).join('');
}
