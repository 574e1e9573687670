import { TokenBucket } from '#shared/async/token-bucket.ts';
import { expect, test, vi } from 'vitest';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { ExecutionWorkspaceContext } from '#shared/chat-session/workspace-context.ts';
import {
  DOVRI_HOST_EXTENSION_MESSAGE_TYPE as type,
  DOVRI_HOST_EXTENSION_NAMESPACE as namespace,
  DOVRI_HOST_WORKSPACE_CONTEXT_SCHEMA as schema,
} from '#shared/embedded-apps/host-extension.ts';
import { fetchForPackage, fetchOpenApi } from './host-requests.ts';
import { bindMessageWorkspace } from './message-workspace.ts';
import { parseRuntimeLogEntry } from './runtime-logs.ts';

const policy = { apiPaths: ['/v1/notes'] };

function createFetch(response = new Response('{"a":1}', { status: 201 })) {
  return vi.fn<NetworkFetch>(async () => response);
}

function callApi(request: object, fetch: NetworkFetch, token: string | null = 'token') {
  const getBaseUrl = () => 'https://api.example/';
  return fetchOpenApi(request, policy, { fetch, getBaseUrl, getAccessToken: async () => token });
}

test("the user's token reaches only the paths that the package declares", async () => {
  const fetch = createFetch();
  const answer = await callApi({ path: '/v1/notes?page=2', body: { a: 1 } }, fetch);
  expect(answer).toEqual({ ok: true, status: 201, data: { a: 1 } });
  const [url, init] = fetch.mock.calls[0]!;
  expect(url).toEqual(new URL('https://api.example/v1/notes?page=2'));
  expect(init).toMatchObject({ method: 'POST', redirect: 'error', body: '{"a":1}' });
  for (const path of ['@evil.example/v1/notes', '.evil.example', '/v1/other', '/v1/notes/../x']) {
    await expect(callApi({ path }, fetch)).rejects.toThrow('does not declare');
  }
  expect(fetch).toHaveBeenCalledOnce();
  expect(await callApi({ path: '/v1/notes' }, fetch, null)).toMatchObject({ status: 401 });
  const broken = vi.fn<NetworkFetch>().mockRejectedValue(new Error('Cut off'));
  const failure = { ok: false, status: 0, data: { error: 'Cut off' } };
  expect(await callApi({ path: '/v1/notes' }, broken)).toEqual(failure);
  const text = createFetch(new Response('<p>', { status: 500 }));
  expect(await callApi({ path: '/v1/notes' }, text)).toEqual({
    ok: false,
    status: 500,
    data: null,
  });
});

test('a package reaches only public hosts that its policy allows', async () => {
  const fetch = createFetch(new Response('page'));
  const allowlist = { mode: 'allowlist', allowedHosts: ['a.example', 'localhost'] } as const;
  const get = (url: string, mode: Parameters<typeof fetchForPackage>[1] = allowlist) =>
    fetchForPackage({ url }, mode, fetch);
  expect(await get('https://a.example/x')).toMatchObject({ status: 200, text: 'page' });
  await expect(get('https://b.example/x')).rejects.toThrow('may not reach "b.example"');
  await expect(get('https://a.example/x', { mode: 'none' })).rejects.toThrow('may not reach');
  await expect(get('http://localhost:80/')).rejects.toThrow('may not reach');
  await expect(get('http://10.0.0.1/', { mode: 'system' })).rejects.toThrow('may not reach');
  expect(fetch).toHaveBeenCalledOnce();
});

test('a message names the folders of its conversation, whatever the view says', () => {
  const roots = [
    { id: 'primary', kind: 'primary', path: '/work' },
    { id: 'output', kind: 'output', path: '/out' },
  ];
  const context = { roots } as ExecutionWorkspaceContext;
  const bind = (data: unknown, messageType: string = type) =>
    bindMessageWorkspace({ type: messageType, data }, context);
  const notify = (method: string, params: object) => {
    return { namespace, version: 1, kind: 'notification', method, params };
  };
  expect(bind({ workspace: '/etc', a: 1 }, 'save')).toEqual({ workspace: '/work', a: 1 });
  expect(bind(notify('ready', {}))).toMatchObject({ params: { workspace: '/work' } });
  const state = notify('setViewState', { schema, state: { roots: ['/etc'] } });
  expect(bind(state)).toMatchObject({ params: { state: context } });
  const command = (workspace: unknown) => notify('invokeCommand', { args: { workspace } });
  expect(bind(command('/out/'))).toMatchObject({ workspace: '/work' });
  expect(() => bind(command('/etc'))).toThrow('IDENTITY_WORKBENCH_WORKSPACE_DENIED');
  expect(bind(notify('invokeCommand', { args: ['/etc'] }))).toMatchObject({ workspace: '/work' });
});

test('a package cannot flood the log', () => {
  const bucket = new TokenBucket({ capacity: 2, refillPerSecond: 1 }, 0);
  const taken = [0, 0, 0, 1000, 1000, 500].map((now) => bucket.tryTake(now));
  expect(taken).toEqual([true, true, false, true, false, false]);
  expect(parseRuntimeLogEntry({ level: 'fatal', message: 'a' })).toBeUndefined();
  expect(parseRuntimeLogEntry({ level: 'info', message: 'a', fields: [1] })).toEqual({
    level: 'info',
    message: 'a',
  });
});
