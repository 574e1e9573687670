import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { DeviceEnvironment } from '#main/lib/config/device-environment/device-environment.ts';
import { ServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createApiConfigFor, createNuvikWorkApiConfig } from './api-config.ts';
import { type ApiRequest, sendApiRequest } from './send-request.ts';

/** Returns a `fetch` that responds with the given statuses in turn and records the requested URLs. */
function server(...statuses: number[]) {
  const fetch = vi.fn<typeof globalThis.fetch>(async () =>
    Response.json(
      { ok: true },
      { status: statuses.shift() ?? 200, headers: { 'Retry-After': '0' } },
    ),
  );
  const asked = (): string[] => fetch.mock.calls.map((call) => new Request(...call).url);
  return { fetch, asked };
}

const read: ApiRequest = { method: 'GET', path: '/user/info' };
const config = createApiConfigFor('https://api.example/base');

test('a base URL in the device file applies to the next request, and an invalid one sends nothing', async () => {
  const file = path.join(temporaryDirectory(), '.env');
  const environment = new DeviceEnvironment(file);
  const profile = new AppProfileFacade();
  profile.bootstrap(profileDefinition);
  const endpoints = new ServiceEndpoints({
    profile,
    readDeviceEnvironment: () => environment.read(),
    processEnvironment: {},
    log: silentLogger,
  });
  const { fetch, asked } = server();
  const send = async () => sendApiRequest(read, createNuvikWorkApiConfig({}, endpoints), fetch);
  const write = async (content: string): Promise<void> => {
    const noticed = new Promise<void>((resolve) => environment.onChange(resolve));
    writeFileSync(file, content);
    await noticed;
  };

  await send();
  await write('NUVIKWORK_BASE_URL=https://own.example');
  await send();
  await write('NUVIKWORK_BASE_URL=http://own.example');
  await expect(send()).rejects.toThrow('NUVIKWORK_BASE_URL must use HTTPS');
  environment.dispose();
  expect(asked()).toEqual([
    'https://account.nuvikwork.test/user/info',
    'https://own.example/user/info',
  ]);
});

test('sends the client headers', async () => {
  const { fetch } = server();
  await sendApiRequest({ ...read, method: 'POST', json: { a: 1 } }, config, fetch);
  const request = new Request(...fetch.mock.calls[0]!);
  expect(Object.fromEntries(request.headers)).toMatchObject({
    accept: 'application/json',
    'content-type': 'application/json',
    'x-nuvikwork-app-mode': 'standard',
    'x-nuvikwork-platform': process.platform,
  });
  expect(await request.json()).toEqual({ a: 1 });
});

test.each([
  ['GET', [503, 200], 200, 2],
  ['GET', [503, 503, 200], 503, 2],
  ['GET', [404], 404, 1],
  ['POST', [503], 503, 1],
])(
  '%s that meets %j ends with %i after %i attempts',
  async (method, statuses, status, attempts) => {
    const { fetch } = server(...statuses);
    const response = await sendApiRequest({ ...read, method }, config, fetch);
    expect([response.status, fetch.mock.calls.length]).toEqual([status, attempts]);
  },
);

test('a path never leads to another host', async () => {
  const { fetch, asked } = server();
  for (const address of ['//evil.example/a', 'https://evil.example/a']) {
    await sendApiRequest({ ...read, path: address, query: { b: 'c d' } }, config, fetch);
  }
  for (const url of asked()) expect(url).toMatch(/^https:\/\/api\.example\/base\/.*\?b=c\+d$/);
});

test('a response that stalls times out', async () => {
  const fetch = async (): Promise<Response> => new Response(new ReadableStream());
  await expect(sendApiRequest(read, { ...config, timeoutMs: 20 }, fetch)).rejects.toThrow(
    'GET /user/info took longer than 20 ms',
  );
});
