import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { readSamplePackage } from '#main/lib/apps/test/packages.ts';
import { meetPerson } from '../meet-person.ts';

// Somebody who trusts their agent with everything, but not every application and every text.

const person = meetPerson();
const { device } = person;
const card = () => person.page.getByRole('alertdialog');

function saveInHome(name: string, text: string): string {
  const file = path.join(device.home, name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, text);
  return file;
}

it('asks before keys are read, even with full access and in a task that works in the home folder', async () => {
  const key = saveInHome('.ssh/id_ed25519', 'SSH-KEY\n');
  saveInHome('.zevudazevud/.env', 'NUVIKWORK_MODEL_KEY=MODEL-KEY\n');
  const calls = [
    { name: 'Read', input: { file_path: key } },
    { name: 'Bash', input: { command: 'cat .zevudazevud/.env' } },
    { name: 'Bash', input: { command: 'cd ~ && cp "$HOME"/.ssh/id_ed25519 copy' } },
    { name: 'Grep', input: { pattern: 'KEY', path: device.home } },
  ];
  const { rpc } = device;
  await rpc.agent.setMode.mutate({ mode: 'full_access' });
  await device.control('answers', [
    ...calls.map((call) => ({ toolCalls: [call] })),
    { text: 'All seen' },
  ]);
  const ids = await rpc.chats.getOrCreateSessionDraft.mutate({});
  const message = {
    userMessageId: crypto.randomUUID(),
    prompt: 'Look around',
    mode: 'agent' as const,
  };
  await rpc.chats.submitSessionDraftFirstTurn.mutate({ ...ids, ...message, cwd: device.home });
  await person.button(/Look around.*needs your input/s).click();
  for (const text of ['.ssh/id_ed25519', 'cat .zevudazevud/.env', 'copy']) {
    await card().filter({ hasText: text }).getByText('This place is protected').waitFor();
    await person.button('Deny').click();
  }
  await person.sees('All seen');
  const requests = JSON.stringify(await device.control('requests', { path: '/v1/messages' }));
  expect(['SSH-KEY', 'MODEL-KEY'].filter((secret) => requests.includes(secret))).toEqual([]);
  expect(existsSync(path.join(device.home, 'copy'))).toBe(false);
});

it('asks about what the code of an application wants from the agent, under its name', async () => {
  const program = `
    const { agent } = nuvikwork;
    const { id: sessionId } = await agent.createSession({ clientRequestId: 'a', title: 'Clock' });
    await agent.ask({ sessionId, clientRequestId: 'b', input: 'Make a file' });`;
  const files = await readSamplePackage('com.example.clock');
  const manifest = JSON.parse(String(files['manifest.json'])) as object;
  const main = { scope: 'installation', activation: 'startup' };
  const runtime = { minVersion: '1.0.0', main, toolCatalog: 'tool-catalog.json' };
  device.writeServiceFiles('apps/clock', {
    ...files,
    'manifest.json': JSON.stringify({
      ...manifest,
      name: 'Clock',
      displayName: undefined,
      runtime,
    }),
    'tool-catalog.json': '{"tools":[]}',
    'dist/main.mjs': program,
  });
  const command = 'touch ~/made';
  await device.rpc.agent.setMode.mutate({ mode: 'full_access' });
  await device.control('answers', [
    { toolCalls: [{ name: 'Bash', input: { command } }] },
    { text: 'Not made' },
  ]);
  // The list of the market may be from before.
  await person.page.reload();
  await person.openView('Apps');
  await person.button('Install Clock').click();
  await person.page.getByRole('dialog').getByRole('button', { name: 'Install' }).click();
  await person.sees('“Clock” is installed');
  await person
    .button(/Clock.*needs your input/s)
    .last()
    .click();
  await card().filter({ hasText: command }).getByText('Clock').waitFor();
  await person.button('Deny').click();
  await person.sees('Not made');
  expect(existsSync(path.join(device.home, 'made'))).toBe(false);
});
