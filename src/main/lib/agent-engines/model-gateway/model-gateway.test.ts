import { expect, test, vi } from 'vitest';
import { AuthError } from '#main/auth/auth-error.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { callModel } from '#platform/agent-sdk/call-model.ts';
import { createTestEngines } from '../test/engines.ts';
import { GatewayCredentials } from './gateway-credentials.ts';
import { ModelGateway } from './model-gateway.ts';

test('each conversation of each identity has one key, which no other server sees', async () => {
  const { account, gateway, network } = await createTestEngines();
  const connect = (sessionId: string) =>
    gateway.connect({ scope: captureLocalIdentityScope(), sessionId });
  const keyOf = async ({ auth }: ReturnType<typeof connect>): Promise<string | undefined> =>
    (await auth()).authorization;

  const [first, second] = [connect('one'), connect('two')];
  const keys = await Promise.all([keyOf(first), keyOf(first), keyOf(second)]);
  expect(keys[0]).toMatch(/^Bearer ./);
  expect(keys[1]).toBe(keys[0]);
  expect(keys[2]).not.toBe(keys[0]);
  const { received } = account.backend.faultInjector;
  expect(received.filter(({ path }) => path === '/models/v1/keys')).toHaveLength(2);

  const online = network.fetch;
  const page = vi.fn<typeof fetch>(async () => new Response('Who are you?', { status: 401 }));
  network.fetch = page;
  await first.transport.fetch('https://elsewhere.example/', { headers: { accept: 'text/html' } });
  expect(page).toHaveBeenCalledOnce();
  network.fetch = online;

  await account.signInAs(account.backend.accounts.identities.at(-1)!.id);
  expect(await keyOf(connect('one'))).not.toBe(keys[0]);
  await expect(keyOf(first)).rejects.toMatchObject({ kind: 'authentication-required' });
});

test('a request whose sign-in turns out to have ended waits until the user is back', async () => {
  const { account, gateway } = await createTestEngines();
  const { auth } = gateway.connect({ scope: captureLocalIdentityScope(), sessionId: 'one' });
  const { accounts, faultInjector } = account.backend;
  accounts.expireTokens();
  const refused = { status: 400, body: { error: 'invalid_grant' } };
  faultInjector.arrange([{ path: '/auth/oauth/token', ...refused }]);
  const headers = auth();
  await expect.poll(() => account.manager.isAuthenticated()).toBe(false);
  await account.signInAs('local');
  expect(await headers).toMatchObject({ 'x-session-id': 'one' });
});

test('a request that failed with the old sign-in is repeated if the user is back already', async () => {
  await createTestEngines();
  const getKey = vi.fn<() => Promise<string>>(async () => 'new');
  getKey.mockRejectedValueOnce(new AuthError('UNAUTHORIZED', 'Expired'));
  const credentials = { getKey, peek: () => undefined, reject: () => false };
  const gateway = new ModelGateway({ getOrigin: () => '', fetch, credentials });
  const { auth } = gateway.connect({ scope: captureLocalIdentityScope(), sessionId: 'one' });
  expect(await auth()).toMatchObject({ authorization: 'Bearer new' });
  getKey.mockRejectedValue(new AuthError('UNAUTHORIZED', 'Expired'));
  await expect(auth()).rejects.toMatchObject({ kind: 'authentication-required' });
  expect(getKey).toHaveBeenCalledTimes(4);
});

test('issues no key after an identity switch', async () => {
  const { account } = await createTestEngines();
  const credentials = new GatewayCredentials({
    async request({ assertCurrent }) {
      await account.signInAs(account.backend.accounts.identities.at(-1)!.id);
      assertCurrent?.();
      return { data: { key: 'of another', expiresAtMs: 0 } };
    },
  });
  const owner = { scope: captureLocalIdentityScope(), sessionId: 'one' };
  await expect(credentials.getKey(owner)).rejects.toThrow('IDENTITY_SCOPE_STALE');
});

test('the gateway streams thinking, text, tool calls and failures in the Responses format', async () => {
  const { account, gateway } = await createTestEngines();
  const ask = () =>
    callModel({
      model: {
        id: 'practice',
        format: 'openai_responses',
        contextWindow: 9000,
        maxOutputTokens: 100,
      },
      gateway: gateway.connect({ scope: captureLocalIdentityScope(), sessionId: 'session' }),
      prompt: 'Look',
      tools: [{ name: 'Glob', description: 'Finds files', inputSchema: { type: 'object' } }],
      requestLimits: { maxAttempts: 1 },
    });
  const call = { name: 'Glob', input: { pattern: 'a name that is longer than one delta' } };
  account.backend.models.arrange([
    { thinking: 'Hmm.', text: ['I will ', 'look.'], toolCalls: [call] },
    { text: 'Half', end: 'error' },
  ]);
  expect((await ask()).content).toMatchObject([
    { thinking: 'Hmm.' },
    { text: 'I will look.' },
    call,
  ]);
  await expect(ask()).rejects.toHaveProperty('reason', expect.stringContaining('Overloaded'));
});

test('a utility query returns the text or a coded error', async () => {
  const { account, utilityModels: client } = await createTestEngines();
  const ask = () =>
    client.query({
      purpose: 'session-title',
      level: 'lite',
      systemPrompt: 'Write a title.',
      prompt: 'Plan my holiday',
      maxTokens: 50,
      timeoutMs: 5000,
      owner: { scope: captureLocalIdentityScope(), sessionId: 'titles' },
    });
  account.backend.accounts.expireTokens();
  expect(await ask()).toMatchObject({ assistantText: 'Plan my holiday', truncated: false });
  account.backend.faultInjector.arrange([{ path: '/v1/messages', status: 402 }]);
  await expect(ask()).rejects.toMatchObject({ trpcDetails: { status: 402 } });
});
