import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;

const arrange = (...answers: object[]) => device.control('answers', answers);

async function readLastRequest(): Promise<string> {
  const requests = (await device.control('requests', { path: '/v1/messages' })) as {
    body: { tools?: unknown };
  }[];
  return JSON.stringify(requests.findLast(({ body }) => body.tools)?.body);
}

beforeAll(() => device.rpc.agent.setMode.mutate({ mode: 'full_access' }));

it('follows a skill that the user writes and edits while the application runs', async () => {
  const { directory } = await device.rpc.skills.getCreationDirectory.query();
  const write = (description: string): void => {
    const folder = path.join(directory, 'offer');
    mkdirSync(folder, { recursive: true });
    const header = `name: offer\ndescription: ${description}`;
    writeFileSync(path.join(folder, 'SKILL.md'), `---\n${header}\n---\nPrices end in nine.\n`);
  };
  await arrange({ text: 'Good morning.' });
  await person.startTask('Hello');
  await person.sees('Good morning.');

  for (const description of ['Writes offers', 'Writes offers in two languages']) {
    write(description);
    await arrange({ text: `Noted: ${description}.` });
    await person.say('What can you write?');
    await person.sees(`Noted: ${description}.`);
    expect(await readLastRequest()).toContain(`${description}\\n`);
  }

  await arrange(
    { toolCalls: [{ name: 'Skill', input: { skill: 'offer' } }] },
    { text: 'It costs 99 euros.' },
  );
  await person.composer.fill('@offer');
  await person.page.getByRole('option', { name: /offer/ }).waitFor();
  await person.page.keyboard.press('Enter');
  await person.page.keyboard.type('What does it cost?');
  await person.page.keyboard.press('Enter');
  await person.sees('It costs 99 euros.');
  const request = await readLastRequest();
  expect(request).toMatch(/must be fulfilled using the \W*offer\W* skill/);
  expect(request).toContain('Prices end in nine.');
});

const server = path.resolve('src/main/lib/mcp/test/echo-server.mjs');

/** Offers a version of a plugin in the public market. */
function publishPlugin(version: string): void {
  const command = '---\ndescription: Writes a follow-up\nargument-hint: "[customer]"\n---\n';
  const skill = '---\nname: quotes\ndescription: How we write quotes\n---\n';
  const files = {
    '.dovri-plugin/plugin.json': JSON.stringify({ name: 'sales-kit', version }),
    'commands/follow-up.md': `${command}Follow-up ${version} to $ARGUMENTS.\n`,
    'skills/quotes/SKILL.md': `${skill}Always name the delivery date.\n`,
    '.mcp.json': JSON.stringify({
      mcpServers: { crm: { command: process.execPath, args: [server] } },
    }),
  };
  device.writeServiceFiles('market/plugins/sales-kit', files);
}

/** Uses the plugin's command, whose result calls its skill and its connector. */
async function followUp(customer: string): Promise<string> {
  await arrange(
    { toolCalls: [{ name: 'Skill', input: { skill: 'sales-kit:quotes' } }] },
    { toolCalls: [{ name: 'mcp__nk-builtin__crm__echo', input: { text: 'plums' } }] },
    { text: `Sent to ${customer}` },
  );
  await person.button('New task').first().click();
  await person.composer.pressSequentially('/follow');
  await person.page.getByRole('option', { name: /follow-up \[customer\] Writes a/ }).waitFor();
  await person.page.keyboard.press('Enter');
  await person.page.keyboard.type(customer);
  await person.page.keyboard.press('Enter');
  await person.sees(`Sent to ${customer}`);
  return readLastRequest();
}

it('installs a plugin from the market, uses its command, updates and removes it', async () => {
  const { page } = person;
  const openPlugins = async (): Promise<void> => {
    await person.openView('Skills');
    await person.button('Plugins').click();
  };
  publishPlugin('1.0.0');
  await openPlugins();
  await person.button('Install sales-kit').click();
  await person.sees('“sales-kit” is installed');
  await page.getByRole('tab', { name: /^Installed/ }).click();
  await page.getByRole('tabpanel').getByRole('button', { name: 'sales-kit' }).click();
  await page.getByRole('switch', { name: 'crm' }).click();
  await page.getByText('Connected', { exact: true }).waitFor();

  const request = await followUp('Ann');
  expect(request).toContain('Follow-up 1.0.0 to Ann.');
  expect(request).toContain('Always name the delivery date.');
  expect(request).toContain('You said: plums');

  publishPlugin('1.1.0');
  await page.reload();
  await openPlugins();
  await person.button('Update sales-kit').click();
  await person.sees('“sales-kit” is up to date');
  expect(await followUp('Bob')).toMatch(/Follow-up 1\.1\.0 to Bob\..*You said: plums/);

  await openPlugins();
  await page.getByRole('tab', { name: /^Installed/ }).click();
  await page.getByRole('tabpanel').getByRole('button', { name: 'sales-kit' }).click();
  await person.button('More options for sales-kit').click();
  await page.getByRole('menuitem', { name: 'Remove…' }).click();
  await person.button('Remove').click();
  await person.sees('No plugins yet');
}, 120_000);
