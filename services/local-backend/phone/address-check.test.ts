import { expect, test } from 'vitest';
import { closedPort, startSecureServer, startServer } from '#test/http-servers.ts';
import { checkPhoneAddress, computerPath } from './address-check.ts';

const answerWith = async (body: string, status = 200): Promise<string> => {
  const port = await startServer(({ url }, response) => {
    response.writeHead(url === computerPath ? status : 404, { location: '/sign-in' }).end(body);
  });
  return `http://127.0.0.1:${port}`;
};

const startUntrusted = async (): Promise<string> => {
  const { port } = await startSecureServer(['localhost'], (_request, response) => response.end());
  return `https://localhost:${port}`;
};

test.each([
  ['here', 'the page of this computer', () => answerWith('{"id":"own"}')],
  ['elsewhere', 'the page of another computer', () => answerWith('{"id":"other"}')],
  ['elsewhere', 'another site', () => answerWith('<!doctype html>Welcome')],
  ['elsewhere', 'a page that asks for a sign-in', () => answerWith('', 302)],
  ['untrusted', 'a server with a certificate of its own', startUntrusted],
  ['silent', 'a port that nobody listens on', async () => `http://127.0.0.1:${await closedPort()}`],
  ['unknown', 'a name that does not exist', async () => 'https://desk.invalid'],
])('is "%s" if the address leads to %s', async (state, _target, start) => {
  expect(await checkPhoneAddress(await start(), 'own', fetch)).toBe(state);
});
