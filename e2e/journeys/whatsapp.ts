import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { afterAll, expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';

// Somebody who installs the WhatsApp add-on, links a phone and lets a friend reach the agent. This test plays WhatsApp,
// and an npm of its own installs a client that talks to it.

/** What the client tells, each time one of these. */
interface ClientRecord {
  /** The linked account, or an empty text before the phone has scanned the code. */
  connected?: string;
  text?: string;
  loggedOut?: boolean;
}

const person = meetPerson();
const { device } = person;
const account = '4915199999:3@s.whatsapp.net';
const programs = path.join(device.temporary, 'programs');
const connections = new Map<Socket, string>();
const texts: string[] = [];
let loggedOut = false;
const server = createServer((socket) => {
  socket.on('error', () => {});
  socket.on('close', () => void connections.delete(socket));
  createInterface({ input: socket }).on('line', (line) => {
    const { connected, text, loggedOut: isLeaving } = JSON.parse(line) as ClientRecord;
    if (connected !== undefined) connections.set(socket, connected);
    if (connected) tell('connection.update', { connection: 'open' });
    if (text !== undefined) texts.push(text);
    if (isLeaving) loggedOut = true;
  });
});

/** Sends an event to the client's latest connection. */
function tell(event: string, data: object, creds?: object): void {
  const socket = Array.from(connections.keys()).at(-1)!;
  socket.write(`${JSON.stringify({ event, data, creds })}\n`);
}

const listAccounts = () => [...connections.values()];

await once(server.listen(0, '127.0.0.1'), 'listening');
afterAll(() => void server.close());

const client = path.join(import.meta.dirname, '../fixtures/whatsapp-client.mjs');
const npm = `#!/bin/sh
test -e '${programs}/online' || exit 1
mkdir -p node_modules/baileys
cp '${client}' node_modules/baileys/client.mjs
echo '{"main":"client.mjs"}' > node_modules/baileys/package.json
`;
mkdirSync(programs);
writeFileSync(path.join(programs, 'npm'), npm, { mode: 0o755 });
Object.assign(device.variables, {
  PATH: `${programs}:${process.env.PATH}`,
  WHATSAPP_PORT: String((server.address() as AddressInfo).port),
});

it('links a phone after the user has accepted the licence of the client', async () => {
  await person.openSettings('Chat apps');
  await person.button('Set up WhatsApp').click();
  await person.sees('GPL-3.0');
  await person.button('Accept and install').click();
  await person.sees('The add-on could not be installed');
  writeFileSync(path.join(programs, 'online'), '');
  await person.button('Accept and install').click();

  await expect.poll(listAccounts).toEqual(['']);
  tell('connection.update', { qr: 'code-1' });
  await person.page.getByRole('img', { name: 'Code to scan with WhatsApp' }).waitFor();
  tell('creds.update', {}, { me: { id: account } });
  const error = { message: 'restart required', output: { statusCode: 515 } };
  tell('connection.update', { connection: 'close', lastDisconnect: { error } });
  await person.sees('WhatsApp is connected.');
  await person.button('Close').last().click();
  await expect.poll(listAccounts).toContain(account);
});

it('answers a friend whom the user has approved', async () => {
  const key = { id: 'M1', remoteJid: '4915112345@s.whatsapp.net', fromMe: false };
  const messages = [{ key, message: { conversation: 'hello' }, pushName: 'Ann' }];
  tell('messages.upsert', { messages });
  await expect.poll(() => texts).toHaveLength(1);
  await device.control('answers', [{ text: ['Good morning, ', 'Ann.'] }]);
  await person.button('Approve Ann').click();
  await expect.poll(() => texts.at(-1)).toBe('Good morning, Ann.');
});

it('removes this computer from the linked devices with the channel', async () => {
  await person.button('More options for WhatsApp').click();
  await person.page.getByRole('menuitem', { name: 'Remove' }).click();
  await person.button('Remove').last().click();
  await person.sees('WhatsApp was removed.');
  expect(loggedOut).toBe(true);
  await expect.poll(listAccounts).toEqual([]);
  await person.button('Set up WhatsApp').waitFor();
});
