import path from 'node:path';
import { onTestFinished } from 'vitest';
import { installLocalIdentitySource } from '#main/auth/identity/scope.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { SecretBox } from '#platform/shell/native/secret-box.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { silentLogger } from '#shared/logger.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import type { McpServerConfig } from '#shared/mcp/server-config.ts';
import { openTestDatabase } from '#test/database.ts';
import { testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createConnectorAccessPolicySnapshot } from '../access/access-policy.ts';
import { McpRuntime } from '../mcp-runtime.ts';

/** A server that runs beside the test and can misbehave. */
export function echoProgram(manner = 'plain'): McpServerConfig {
  const file = path.join(import.meta.dirname, 'echo-server.mjs');
  return { command: process.execPath, args: [file, manner], env: { ECHO_KEY: 'hidden' } };
}

export function testSecrets(): SecretBox {
  return new SecretBox({
    openKeyring: () => {
      throw new Error('No keyring');
    },
    keyFile: path.join(temporaryDirectory(), 'key'),
    log: silentLogger,
  });
}

/** Tools for somebody who is signed in, until the test ends. */
export async function startTestRuntime() {
  openTestDatabase();
  const secrets = testSecrets();
  const identityChanged = new Emitter();
  const policyChanged = new Emitter();
  let blockedSources: string[] = [];
  let scope: LocalIdentityScope | undefined = testIdentityScope();
  onTestFinished(
    installLocalIdentitySource({
      get activeScope() {
        return scope;
      },
      pausedScope: undefined,
      requireScope: () => scope!,
      waitForScope: async () => {},
    }),
  );
  const builtinTools = new BuiltinToolRegistry();
  const configFile = path.join(temporaryDirectory(), 'mcp-adaptor.config');
  const runtime = new McpRuntime({
    secrets: () => secrets,
    fetch: globalThis.fetch,
    builtinTools,
    identity: {
      getLocalIdentityStatus: () => ({ scope }),
      onLocalIdentityStatusChanged: identityChanged.on,
    },
    accessPolicy: () =>
      createConnectorAccessPolicySnapshot({ mode: 'unrestricted', blockedSources }),
    onAccessPolicyChanged: policyChanged.on,
    confirmations: { resolveWithKey: (key) => (key === 'confirmed' ? { key } : null) },
    isLazyLoadEnabled: () => true,
    gatewayPort: 0,
    configFile: () => configFile,
    log: silentLogger,
  });
  const stop = await runtime.startMcpAdaptor();
  onTestFinished(stop);

  const { service } = runtime;
  return {
    runtime,
    service,
    builtinTools,
    configFile,
    stop,
    scope,
    blockSources: (...sources: string[]): void => {
      blockedSources = sources;
      policyChanged.emit();
    },
    signInAs: (name: string | undefined): void => {
      scope = name === undefined ? undefined : testIdentityScope(name);
      identityChanged.emit();
    },
    /** Settles when the server has that status. */
    waitFor: async (name: string, status: ConnectorState['status']): Promise<ConnectorState> => {
      const changes = eventStream(service.onChanged);
      for (;;) {
        const found = service.getServers(scope!).find((server) => server.name === name);
        if (found?.status === status) return found;
        await changes.next();
      }
    },
  };
}
