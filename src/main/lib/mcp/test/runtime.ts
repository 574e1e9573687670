import path from 'node:path';
import { onTestFinished } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import type { GuardedTurn } from '#main/lib/permissions/guarded-turn.ts';
import { HostToolAuthorizer } from '#main/lib/permissions/host-tool-authorizer.ts';
import {
  createTestPermissions,
  createTestTurn,
} from '#main/lib/permissions/test/test-permissions.ts';
import { SecretBox } from '#platform/shell/native/secret-box.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { silentLogger } from '#shared/logger.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import type { McpServerConfig } from '#shared/mcp/server-config.ts';
import { openTestDatabase } from '#test/database.ts';
import { followTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createConnectorAccessPolicySnapshot } from '../access/access-policy.ts';
import type { ToolAgent } from '../gateway/runtime-capabilities.ts';
import { McpRuntime } from '../mcp-runtime.ts';

/** Returns the configuration of a small stdio server. `mode` selects a way to misbehave. */
export function echoProgram(mode = 'plain'): McpServerConfig {
  const file = path.join(import.meta.dirname, 'echo-server.mjs');
  return { command: process.execPath, args: [file, mode], env: { ECHO_KEY: 'hidden' } };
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

/** Starts the pool and the gateway for a signed-in identity in full access, until the test ends. */
export async function startTestRuntime({
  isIdentityMode = true,
  openSignInPage = async (_url: string, _signal: AbortSignal): Promise<void> => {},
  secrets = testSecrets(),
  openDatabase = (): unknown => openTestDatabase(),
  fetch = globalThis.fetch,
  policyIdentity = null as { organizationId: string | null } | null,
} = {}) {
  openDatabase();
  const identityChanged = new Emitter();
  const policyChanged = new Emitter();
  let blockedSources: string[] = [];
  let scope: LocalIdentityScope | undefined = testIdentityScope();
  let isPaused = false;
  onTestFinished(followTestIdentity(() => scope));
  const builtinTools = new BuiltinToolRegistry();
  const configFile = path.join(temporaryDirectory(), 'mcp-adaptor.config');
  const socketPath = path.join(temporaryDirectory(), 'ipc', 'mcp.sock');
  const guards = createTestPermissions('full_access');
  const dataDirectory = temporaryDirectory();
  const runtime = new McpRuntime({
    paths: {
      getChatWorkspacePath: () => path.join(dataDirectory, 'workspace'),
      getIdentityMcpConfigPaths: (identityKey, generation) =>
        PathManager.identityMcpConfigPaths(dataDirectory, identityKey, false, generation),
    },
    sharedCustomFile: isIdentityMode ? undefined : path.join(dataDirectory, 'mcp.json'),
    secrets: () => secrets,
    fetch,
    openSignInPage,
    language: () => 'en',
    getUserId: () => 'user',
    builtinTools,
    identity: {
      getLocalIdentityStatus: () => (isPaused ? { pausedScope: scope } : { scope }),
      onLocalIdentityStatusChanged: identityChanged.on,
    },
    getPolicyIdentity: () => policyIdentity,
    trackInventoryItem: () => {},
    accessPolicy: () =>
      createConnectorAccessPolicySnapshot({ mode: 'unrestricted', blockedSources }),
    onAccessPolicyChanged: policyChanged.on,
    authorizer: new HostToolAuthorizer(guards),
    confirmations: guards.confirmations,
    clientApprovals: guards.clientApprovals,
    ipc: { socketPath: () => socketPath, platform: process.platform, watchIntervalMs: 10 },
    isLazyLoadEnabled: () => true,
    isRegistryDedupEnabled: () => true,
    gatewayPort: 0,
    configFile: () => configFile,
    log: silentLogger,
  });
  const stopPool = runtime.initMcpClientPool();
  const stopAdaptor = await runtime.startMcpAdaptor();
  const stop = async (): Promise<void> => {
    await stopAdaptor();
    await stopPool();
  };
  onTestFinished(stop);

  const { service } = runtime;
  return {
    runtime,
    service,
    builtinTools,
    guards,
    /** Opens an engine session whose turn runs until `endTurn` is called. */
    openSession: (turnOverrides: Partial<GuardedTurn> = {}, agent: Partial<ToolAgent> = {}) =>
      runWithChatIdentityScope(scope!, () => openTestSession(runtime, turnOverrides, agent)),
    configFile,
    dataDirectory,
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
    /** Pauses the identity, as when its session has ended, or lets it continue. */
    setPaused: (next: boolean): void => {
      isPaused = next;
      identityChanged.emit();
    },
    /** Resolves when the connector has that status. */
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

export type TestRuntime = Awaited<ReturnType<typeof startTestRuntime>>;

function openTestSession(
  runtime: McpRuntime,
  turnOverrides: Partial<GuardedTurn>,
  agent: Partial<ToolAgent>,
) {
  const turn = createTestTurn(turnOverrides);
  const { chatId, subChatId, policy } = turn;
  const cwd = temporaryDirectory();
  let isRunning = true;
  const getRunningTurn = () => (isRunning ? turn : undefined);
  const tools = runtime.openAgentTools({
    chatId,
    subChatId,
    cwd,
    policy,
    getRunningTurn,
    ...agent,
  });
  /** Sends one JSON-RPC request and returns the text of the response. */
  const request = async (method: string, params = {}): Promise<string> => {
    const { url, headers } = await tools.getServerEntry();
    const response = await fetch(url, {
      method: 'POST',
      headers: {
        ...headers,
        'content-type': 'application/json',
        accept: 'application/json, text/event-stream',
      },
      body: JSON.stringify({ jsonrpc: '2.0', id: 1, method, params }),
    });
    return response.text();
  };
  return { turn, cwd, tools, request, endTurn: () => (isRunning = false) };
}
