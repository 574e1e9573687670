import { expect, onTestFinished, test } from 'vitest';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { startTestBackend } from '../test-backend.ts';

const page = 'https://docs.tamblo.test/i/nodes/plan';

test('a ticket signs the user in to one site, once', async () => {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const { accessToken } = backend.signIn();
  const requestAddress = async (url: string) => {
    const answer = await backend.fetch(`${serviceOrigins.api}/api/v1/business-pages/navigation`, {
      method: 'POST',
      headers: { authorization: `Bearer ${accessToken}` },
      body: JSON.stringify({ url }),
    });
    return { status: answer.status, ...((await answer.json()) as { url: string }) };
  };
  const { url } = await requestAddress(page);
  const open = async () => {
    const answer = await backend.fetch(url, { redirect: 'manual' });
    expect(answer.headers.get('location')).toBe('/i/nodes/plan');
    return answer.headers.get('set-cookie');
  };
  const session = (await open())!;
  expect(session).toMatch(/; Secure; HttpOnly; SameSite=Lax$/);
  expect(await open()).toBeNull();
  expect((await requestAddress('https://other.example/')).status).toBe(422);

  const headers = { cookie: session.split(';')[0]! };
  const read = async (address: string, options = {}) =>
    (await backend.fetch(address, options)).status;
  expect(await read(`${page}/content`)).toBe(401);
  expect(await read(`${page}/content`, { headers })).toBe(200);
  expect(await read('https://www.felto.test/supplies/requests', { headers })).toBe(401);
});
