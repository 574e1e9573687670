import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { startHttpEchoServer } from '#main/lib/mcp/test/http-echo-server.ts';
import { startServer } from '#test/http-servers.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;
const server = path.resolve('src/main/lib/mcp/test/echo-server.mjs');

it('gives the agent the tools of a connector until it is switched off or gone', async () => {
  const call = { name: 'mcp__nk-builtin__Diary__echo', input: { text: 'plums' } };
  /** Makes the agent call the tool and returns the model request that holds the result. */
  const tryTool = async (answer: string): Promise<string> => {
    await device.control('answers', [{ toolCalls: [call] }, { text: answer }]);
    await person.startTask('Try it');
    if (answer === 'Worked') await person.button('Approve').click();
    await person.sees(answer);
    const requests = await device.control('requests', { path: '/v1/messages' });
    return JSON.stringify((requests as unknown[]).at(-1));
  };

  await person.openView('Connectors');
  await person.sees('Not supported on this system. It needs macOS or Windows.');
  expect(await person.page.getByRole('switch', { name: 'Computer use' }).isDisabled()).toBe(true);
  await person.button('Add your own').click();
  await person.page.getByLabel('Name', { exact: true }).fill('Diary');
  await person.page.getByLabel('Command', { exact: true }).fill(`node '${server}'`);
  await person.button('Connect').click();
  await person.sees(/Connected · \d tools/);
  expect(await tryTool('Worked')).toContain('You said: plums');

  const control = person.page.getByRole('switch', { name: 'Diary' });
  await person.openView('Connectors');
  await control.click();
  await person.page.getByText('Off', { exact: true }).waitFor();
  expect(await tryTool('Was off')).toContain(`There is no tool ${call.name}`);

  await person.openView('Connectors');
  await control.click();
  await person.sees(/Connected · \d tools/);
  const listServers = () => device.processes().filter(({ command }) => command.includes(server));
  const [before] = listServers();
  await person.button('More options for Diary').click();
  await person.page.getByRole('menuitem', { name: 'Reconnect' }).click();
  await expect.poll(() => listServers().map(({ pid }) => pid === before?.pid)).toEqual([false]);
  await person.button('More options for Diary').click();
  await person.page.getByRole('menuitem', { name: 'Remove' }).click();
  await person.button('Remove').click();
  await person.sees('No connectors yet');
  expect(await tryTool('Was gone')).toContain(`There is no tool ${call.name}`);
  expect(listServers()).toEqual([]);
});

it('installs a connector from the market, signs in to it in the browser, and signs out', async () => {
  const { page } = person;
  const upstream = await startHttpEchoServer();
  // The provider asks before it lets the application in.
  const port = await startServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '', 'http://provider');
    if (pathname === '/authorize') {
      const location = new URL(searchParams.get('redirect_uri')!);
      location.searchParams.set('state', searchParams.get('state')!);
      location.searchParams.set('code', 'granted');
      response.writeHead(200, { 'content-type': 'text/html' });
      response.end(
        `<title>Notes</title><a href="${location.href.replaceAll('&', '&amp;')}">Allow</a>`,
      );
      return;
    }
    response.writeHead(200, { 'content-type': 'application/json' });
    response.end(JSON.stringify({ access_token: 'open', expires_in: 3600 }));
  });
  const provider = `http://127.0.0.1:${port}`;
  const oauth = {
    authorizationUrl: `${provider}/authorize`,
    tokenUrl: `${provider}/token`,
    clientId: 'gateway',
  };
  const connectors = [{ id: 'notes', name: 'Field notes', upstream: upstream.url, oauth }];
  writeFileSync(
    path.join(device.servicesFolder, 'connector-gateway.json'),
    JSON.stringify(connectors),
  );

  await person.openView('Connectors');
  await page.getByRole('tab', { name: 'Market' }).click();
  await page.getByRole('searchbox', { name: 'Search connectors' }).fill('field');
  await person.button('Field notes').click();
  await person.button('Install Field notes').click();
  await person.button('Sign in').click();
  await person.sees('Continue in your browser');
  const findProvider = () =>
    page
      .context()
      .pages()
      .find((other) => other.url().startsWith(provider));
  const signIn = await vi.waitUntil(findProvider, { timeout: 60_000 });
  await signIn.getByRole('link', { name: 'Allow' }).click();
  await person.sees('Connected · 1 tool');
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).first().click();

  await page.getByRole('tab', { name: /^Installed/ }).click();
  await person.button(/Field notes.*Connected/).click();
  await page.getByRole('switch', { name: 'echo' }).waitFor();
  await person.button('More options for Field notes').click();
  await page.getByRole('menuitem', { name: 'Sign out' }).click();
  await person.button('Sign in Field notes').waitFor();
  expect(upstream.executed).toEqual([]);
});

it("lets the page of the organisation's market add a program only if the user agrees", async () => {
  const [port] = Object.values(device.addressMap.hosts);
  const configuration = {
    enterprise: { enabled: true, web_url: `http://markets.localhost:${port}/connectors` },
  };
  writeFileSync(
    path.join(device.servicesFolder, 'organisation-markets.json'),
    JSON.stringify({ 'org-harbour': { configuration } }),
  );
  await person.workAs('Harbour Studio');
  await person.button(/^Account:.*Harbour Studio/).waitFor();
  await person.openView('Connectors');
  await person.page.getByRole('tab', { name: 'Your organisation' }).click();
  const market = person.page.frameLocator('iframe[title="Your organisation"]');
  await market.getByRole('button', { name: 'Add Time zones' }).click();
  await person.sees(/wants to run this with your rights/);
  await person.button('Cancel').click();
  await market.getByText('REJECTED_BY_USER').waitFor();
  expect((await device.rpc.mcp.getAllMcpConfig.query()).custom).toEqual({});
});
