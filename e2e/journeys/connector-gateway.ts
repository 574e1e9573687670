import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { startHttpEchoServer } from '#main/lib/mcp/test/http-echo-server.ts';
import { startServer } from '#test/http-servers.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();

it('installs a connector behind the gateway, signs in at its provider and uses it', async () => {
  const { device } = person;
  const upstream = await startHttpEchoServer();
  const port = await startServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '', 'http://provider');
    if (pathname === '/authorize') {
      const location = new URL(searchParams.get('redirect_uri')!);
      location.searchParams.set('state', searchParams.get('state')!);
      location.searchParams.set('code', 'granted');
      response.writeHead(302, { location: location.href }).end();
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
  const connectors = [{ id: 'notes', name: 'Notes', upstream: upstream.url, oauth }];
  const file = path.join(device.servicesFolder, 'connector-gateway.json');
  writeFileSync(file, JSON.stringify(connectors));

  const { mcp } = device.rpc;
  const offer = { serverId: 'notes', marketResourceId: 'gateway.notes' };
  await mcp.installMarketMcpServer.mutate(offer);
  const result = await mcp.startMcpAdaptorAuth.mutate({ serverName: 'notes' });
  expect(result).toMatchObject({ success: true });

  const call = { name: 'mcp__nk-builtin__Notes__echo', input: { text: 'plums' } };
  await device.control('answers', [{ toolCalls: [call] }, { text: 'Worked' }]);
  await person.startTask('Try it');
  await person.button('Approve').click();
  await person.sees('Worked');
  expect(upstream.executed).toEqual(['plums']);
});
