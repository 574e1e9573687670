import { expect, onTestFinished, test } from 'vitest';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { hubInstallsPath, hubListPath, skillHubPath } from '#shared/skill-hub/paths.ts';
import { startTestBackend } from '../test-backend.ts';

test('lists pages of the hub and keeps the installs of each identity apart', async () => {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const [own, other] = backend.accounts.identities;
  const createCaller = (identity: typeof own) => {
    const { accessToken } = backend.signIn(identity);
    return async (method: string, path: string, body?: object) => {
      const response = await backend.fetch(`${serviceOrigins.api}${path}`, {
        method,
        headers: { authorization: `Bearer ${accessToken}` },
        body: body && JSON.stringify(body),
      });
      return { status: response.status, data: (await response.json()) as never as Answer };
    };
  };
  interface Answer {
    id: string;
    items: { id: string }[];
    pagination: object;
  }
  const call = createCaller(own);
  const list = async (query: string) =>
    (await call('GET', `${hubListPath('connector')}?${query}`)).data;
  const last = await list('limit=10&page=3');
  expect(last.items).toHaveLength(6);
  expect(last.pagination).toEqual({ page: 3, max_page: 3, total: 26 });
  expect(last.items[0]).not.toHaveProperty('parameters');

  const request = { resource_type: 'connector', resource_id: 'connector.notion' };
  const { data: install } = await call('POST', hubInstallsPath, request);
  expect((await call('POST', hubInstallsPath, request)).data.id).toBe(install.id);
  expect((await call('GET', hubInstallsPath)).data.items).toHaveLength(1);
  expect((await list('installed=true')).items.map(({ id }) => id)).toEqual(['connector.notion']);
  const { data: changed } = await call('PATCH', `${hubInstallsPath}/${install.id}`, {
    enabled: false,
  });
  expect(changed).toMatchObject({ resource_id: 'connector.notion', enabled: false });
  expect((await createCaller(other!)('GET', hubInstallsPath)).data.items).toEqual([]);
  await call('DELETE', `${hubInstallsPath}/${install.id}`);
  expect((await call('GET', hubInstallsPath)).data.items).toEqual([]);

  const unknown = { ...request, resource_id: 'connector.nowhere' };
  expect((await call('POST', hubInstallsPath, unknown)).status).toBe(404);
  expect((await backend.fetch(`${serviceOrigins.api}${skillHubPath}/connectors`)).status).toBe(401);
});
