import { symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { openLoopbackCallback } from '#main/auth/sign-in/loopback-callback.ts';
import { createIdentityEncryptionProvider } from '#main/lib/mcp/connectors/connector-encryption.ts';
import { McpClientPool } from '#main/lib/mcp/servers/client-pool.ts';
import { testSecrets } from '#main/lib/mcp/test/runtime.ts';
import { openStore } from '#main/lib/mcp/test/store.ts';
import { createConnectorAccessPolicySnapshot } from '#main/lib/mcp/access/access-policy.ts';
import { EffectiveProxy } from '#main/lib/network/proxy/proxy-snapshot.ts';
import { ToolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { OrphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { AccountConnector } from './account-connector.ts';
import { ConnectorWorker } from './connector-worker.ts';
import { ProviderCredentials } from './provider-credentials.ts';
import { WorkerProvider } from './worker-provider.ts';
import { WorkerSignIn } from './worker-sign-in.ts';

const name = 'builtin_google';
const subConnectors = {
  mail: {
    mail_read: { effect: 'read' },
    mail_draft: { effect: 'write', localFiles: ['files'] },
    mail_send: { effect: 'send' },
  },
  files: { files_crash: { effect: 'read' }, files_hang: { effect: 'read' } },
} as const;

/** Assembles a connector around a stand-in worker. `open` gives another one with the same stored data. */
function createConnector() {
  openTestDatabase();
  const secrets = testSecrets();
  const { store } = openStore(secrets);
  const watchdog = new OrphanWatchdog();
  const workingDirectory = temporaryDirectory();
  const environment = {
    fetch: globalThis.fetch as never,
    watchdog,
    workingDirectory: () => workingDirectory,
  };
  const effectiveProxy = new EffectiveProxy({ environment: {}, log });
  const credentials = new ProviderCredentials({
    encryption: createIdentityEncryptionProvider(() => secrets),
    log,
  });
  const open = () => {
    const pool = new McpClientPool({
      store,
      accessPolicy: () => createConnectorAccessPolicySnapshot({ mode: 'allow_all' }),
      ...environment,
      log,
    });
    let starts = 0;
    const provider = new WorkerProvider({
      definition: {
        name,
        label: 'Google',
        followsProxy: () => true,
        toCredential: ({ token }) => token ?? null,
      },
      store,
      pool,
      credentials,
      startWorker(scope, record, signal) {
        starts += 1;
        const script = path.join(import.meta.dirname, 'test/stand-in-worker.mjs');
        return ConnectorWorker.start({
          scope,
          record,
          script,
          environment,
          signal,
          silenceTimeoutMs: 3000,
          log,
        });
      },
      readRuntime: (scope) => ({ oauthConfig: connector.readClient(scope) }),
      effectiveProxy,
      getAllowedTools: (tools) => connector.getAllowedTools(tools),
      log,
    });
    const signIn = new WorkerSignIn({
      provider,
      label: 'Google',
      openCallback: () => openLoopbackCallback('/google'),
      getScopes: () => ['mail'],
      openSignInPage: async (url) => void fetch(url).catch(() => {}),
      language: () => 'en',
      log,
    });
    const connector: AccountConnector = new AccountConnector({
      name,
      label: 'Google',
      preferenceKey: 'googleConnector',
      subConnectors,
      store,
      credentials,
      provider,
      signIn,
      lifecycle: { markInstalled() {}, markReady() {}, markNotReady() {}, forget() {} },
      log,
    });
    onTestFinished(() => provider.unregister());
    const call = async (tool: string): Promise<unknown> => {
      const client = pool.get(testIdentityScope('ann'), name)!;
      const result = await client.callTool(tool, {}, new AbortController().signal);
      const [part] = result.content;
      return part?.type === 'text' && JSON.parse(part.text);
    };
    return { connector, provider, pool, call, countStarts: () => starts };
  };
  return { open, credentials, effectiveProxy };
}

const asAnn = <Result>(work: () => Result): Result => runWithTestIdentity(work, 'ann');

it('signs in once, keeps renewed tokens, and is still signed in after a restart', () =>
  asAnn(async () => {
    const { open, credentials } = createConnector();
    const ann = testIdentityScope('ann');
    const first = open();
    await first.connector.start();
    expect(first.countStarts()).toBe(0);
    await expect(first.connector.connectAccount()).rejects.toThrow('CLIENT_REQUIRED');
    await first.connector.saveClient({ clientId: 'own' });
    await first.connector.connectAccount();
    expect(first.connector.getStatus()).toMatchObject({
      authState: 'connected',
      account: 'ann@example.com',
      subConnectors: [
        { id: 'mail', enabled: true },
        { id: 'files', enabled: true },
      ],
    });
    expect(credentials.read(ann, name)).toEqual({ accessToken: 'first' });
    expect(await first.call('mail_read')).toMatchObject({ mail: 'read' });
    await eventually(() => credentials.read(ann, name)).toEqual({ accessToken: 'renewed' });
    await first.connector.stop();

    const second = open();
    await second.connector.start();
    expect(second.connector.getStatus().authState).toBe('connected');
    await second.connector.disconnectAccount();
    expect(credentials.read(ann, name)).toBeNull();
    await open().connector.start();
  }));

/** Returns a connector whose user is signed in. */
async function openSignedIn() {
  const created = createConnector();
  const opened = created.open();
  await opened.connector.saveClient({ clientId: 'own' });
  await opened.connector.connectAccount();
  return { ...created, ...opened };
}

it('fails the call of a worker that ends or hangs, and starts it again with the next one', () =>
  asAnn(async () => {
    const { call, countStarts, effectiveProxy } = await openSignedIn();
    await expect(call('files_crash')).rejects.toThrow('stopped unexpectedly');
    const proxy = { source: 'manual', proxyUrl: 'http://proxy.example:8080' } as const;
    effectiveProxy.updateEffectiveProxySnapshot(proxy, 'changed');
    expect(await call('mail_read')).toMatchObject({ proxy: proxy.proxyUrl });
    expect(countStarts()).toBe(2);
    await expect(call('files_hang')).rejects.toThrow('did not answer');
    expect(await call('mail_read')).toMatchObject({ mail: 'read' });
    expect(countStarts()).toBe(3);
  }));

it('does not go on waiting for a sign-in that could not begin', async () => {
  const signIn = new WorkerSignIn({
    provider: { callInternalTool: async () => ({}), syncAuthAfterToolCall: async () => {} },
    label: 'Google',
    openCallback: () => Promise.reject(new Error('listen EACCES')),
    getScopes: () => [],
    openSignInPage: async () => {},
    language: () => 'en',
    log,
  });
  await expect(signIn.connect(testIdentityScope('ann'))).rejects.toThrow('listen EACCES');
  expect(signIn.isWaiting).toBe(false);
});

it('notices that the service has ended the sign-in', () =>
  asAnn(async () => {
    const { connector, provider } = await openSignedIn();
    await provider.callInternalTool('internal_logout');
    expect(connector.getStatus().authState).toBe('connected');
    connector.checkSignIn();
    await eventually(() => connector.getStatus().authState).toBe('disconnected');
  }));

it('leaves nothing behind when the user signs out while the worker starts', () =>
  asAnn(async () => {
    const { open, connector, credentials } = await openSignedIn();
    await connector.stop();
    const next = open();
    const starting = next.connector.start();
    await next.connector.disconnectAccount();
    await expect(starting).rejects.toThrow('STALE');
    expect(next.provider.isRegistered(testIdentityScope('ann'))).toBe(false);
    expect(next.connector.getStatus().authState).toBe('disconnected');
    expect(credentials.read(testIdentityScope('ann'), name)).toBeNull();
  }));

it('offers only the tools of the parts that are on', () =>
  asAnn(async () => {
    const { connector, pool } = await openSignedIn();
    const list = async (): Promise<string[]> => {
      const client = pool.get(testIdentityScope('ann'), name);
      return ((await client?.getAllowedTools?.()) ?? []).map((tool) => tool.name);
    };
    expect(await list()).toEqual(['mail_read', 'mail_send', 'files_crash', 'files_hang']);
    connector.disableSubConnector('files');
    expect(await list()).toEqual(['mail_read', 'mail_send']);
    await connector.disableConnector();
    expect(await list()).toEqual([]);
  }));

it('keeps the next identity from the last one’s account', async () => {
  const { connector, provider } = await asAnn(openSignedIn);
  await runWithTestIdentity(async () => {
    expect(provider.isRegistered(testIdentityScope('bob'))).toBe(false);
    expect(connector.getStatus()).toMatchObject({ authState: 'disconnected', hasClient: false });
    await expect(provider.callInternalTool('internal_get_auth_state')).rejects.toThrow('STALE');
  }, 'bob');
});

it('shows recipients and content before something is sent', () =>
  asAnn(async () => {
    const { connector, call: callTool } = await openSignedIn();
    const registry = new ToolConfirmationRegistry();
    connector.registerConfirmations({
      registry,
      t: createTranslator('en'),
      async authorizeFile({ filePath }) {
        if (filePath === '/secret') throw new Error('FILE_ACCESS_DENIED');
      },
    });
    const nameOf = (tool: string): string => `${builtinToolPrefix}${name}__${tool}`;
    const asked: ApprovalDescription[] = [];
    const inputs: object[] = [];
    const call = {
      subChatId: 'sub',
      toolUseId: 'call',
      signal: new AbortController().signal,
      replaceInput: (input: object) => void inputs.push(input),
      ask: async ({ surfaceDetails }: { surfaceDetails: ApprovalDescription }) => {
        asked.push(surfaceDetails);
        return false;
      },
    };
    await expect(callTool('files_crash')).rejects.toThrow('stopped unexpectedly');
    expect(await registry.resolve(nameOf('mail_send'))?.({}, call)).toBe(false);
    expect(asked).toEqual([
      {
        title: 'Send this through Google?',
        subject: 'Hello',
        form: 'message',
        details: [{ name: 'To', value: 'bob@example.com' }],
      },
    ]);
    // Somebody changes the draft while the question is open.
    const answers = [() => callTool('mail_send').then(() => true), async () => true];
    const ask: typeof call.ask = async ({ surfaceDetails }) => {
      asked.push(surfaceDetails);
      return answers.shift()!();
    };
    expect(await registry.resolve(nameOf('mail_send'))?.({}, { ...call, ask })).toBe(true);
    const subjects = asked.splice(1).map(({ subject }) => subject);
    expect(subjects).toEqual(['Hello', 'Next']);
    // A draft tells nobody anything, unless it takes a file along.
    expect(await registry.resolve(nameOf('mail_draft'))?.({}, call)).toBe('ordinary');
    expect(await registry.resolve(nameOf('mail_draft'))?.({ files: ['/a'] }, call)).toBe(false);
    expect(asked).toHaveLength(2);
    // The worker gets the file that was checked and shown, wherever the link leads by then.
    const folder = temporaryDirectory();
    const report = path.join(folder, 'report.txt');
    writeFileSync(report, '');
    symlinkSync(report, path.join(folder, 'link'));
    const files = [path.join(folder, 'link')];
    expect(await registry.resolve(nameOf('mail_draft'))?.({ files }, call)).toBe(false);
    expect(asked.pop()?.details).toContainEqual({ name: expect.any(String), value: report });
    expect(inputs.pop()).toEqual({ files: [report] });
    expect(await registry.resolve(nameOf('mail_draft'))?.({ files: ['/secret'] }, call)).toBe(
      false,
    );
    expect(asked).toHaveLength(2);
    expect(registry.has(nameOf('mail_read'))).toBe(false);
    expect(registry.has('mcp__nk-builtin__other__mail_send')).toBe(false);
  }));
