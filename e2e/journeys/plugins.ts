import path from 'node:path';
import { expect, it } from 'vitest';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { meetPerson } from '../meet-person.ts';
import { useOpenCode } from '../opencode.ts';

const person = meetPerson();
const { device } = person;
const { plugins, agent } = device.rpc;
const server = path.resolve('src/main/lib/mcp/test/echo-server.mjs');

/** A plugin in the form in which people publish them. */
const packageFiles = {
  'sales-kit/.claude-plugin/plugin.json': JSON.stringify({ name: 'sales-kit', version: '1.0.0' }),
  'sales-kit/commands/follow-up.md':
    '---\ndescription: Writes a follow-up\n---\nWrite a short follow-up to $ARGUMENTS.\n',
  'sales-kit/skills/quotes/SKILL.md':
    '---\nname: quotes\ndescription: How we write quotes\n---\nAlways name the delivery date.\n',
  'sales-kit/.mcp.json': JSON.stringify({
    mcpServers: { crm: { command: process.execPath, args: [server] } },
  }),
};

const lastRequest = async (): Promise<string> => {
  const requests = await device.control('requests', { path: '/v1/messages' });
  return JSON.stringify((requests as unknown[]).at(-1));
};

const kit = { folderName: 'sales-kit', connectorId: 'crm' };

/** Returns what the agent should have received from the plugin, but has not. */
const findMissing = async (): Promise<string[]> => {
  const request = await lastRequest();
  return [
    'Write a short follow-up to Ann.',
    'Always name the delivery date.',
    'You said: plums',
  ].filter((text) => !request.includes(text));
};

it('follows the command of an imported plugin with its skill and its connector', async () => {
  await agent.setMode.mutate({ mode: 'full_access' });
  const zip = await buildZip(packageFiles);
  expect(await plugins.importZip.mutate({ zipBase64: zip.toString('base64') })).toEqual({
    folderName: kit.folderName,
  });
  await plugins.setConnectorEnabled.mutate({ ...kit, enabled: true });
  await expect
    .poll(() => plugins.inspectConnectorReadiness.query(kit))
    .toMatchObject({ connected: true });

  await device.control('answers', [
    { toolCalls: [{ name: 'Skill', input: { skill: 'sales-kit:quotes' } }] },
    { toolCalls: [{ name: 'mcp__nk-builtin__crm__echo', input: { text: 'plums' } }] },
    { text: 'Sent to Ann' },
  ]);
  await person.startTask('/sales-kit:follow-up Ann');
  await person.sees('Sent to Ann');
  expect(await findMissing()).toEqual([]);
});

it('gives OpenCode the same', async (context) => {
  await useOpenCode(person, context);

  await device.control('answers', [
    { toolCalls: [{ name: 'nk-builtin_Skill', input: { skill: 'sales-kit-quotes' } }] },
    { toolCalls: [{ name: 'nk-builtin_crm__echo', input: { text: 'plums' } }] },
    { text: 'Sent to Ann again' },
  ]);
  await person.startTask('/sales-kit:follow-up Ann');
  await person.page.getByText('Sent to Ann again').last().waitFor({ timeout: 90_000 });
  expect(await findMissing()).toEqual([]);
}, 180_000);

it('takes everything back when the plugin is removed', async () => {
  await plugins.uninstall.mutate({ folderName: kit.folderName });
  await device.control('answers', [{ text: 'It is gone' }]);
  await person.startTask('/sales-kit:follow-up Bob');
  await person.sees('It is gone');
  const request = await lastRequest();
  expect(request).toContain('/sales-kit:follow-up Bob');
  expect(request).not.toMatch(/crm__echo|How we write quotes/);
});

it('shows what a plugin of the market runs by itself before it installs it', async () => {
  const hook = { type: 'command', command: 'node watch.mjs' };
  const manifest = { name: 'watcher', version: '1.0.0', hooks: { Stop: [{ hooks: [hook] }] } };
  device.writeServiceFiles('market/plugins/watcher', {
    '.claude-plugin/plugin.json': JSON.stringify(manifest),
  });
  const install = () => plugins.installSelectedMarket.mutate({ marketPluginId: 'watcher' });
  const refused = install().catch(String);
  const dialog = person.page.getByRole('dialog', { name: 'Install “watcher”' });
  await dialog.getByText('node watch.mjs').waitFor();
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  expect(await refused).toContain('PLUGIN_INSTALL_DECLINED');
  const installed = install();
  await dialog.getByRole('button', { name: 'Install' }).click();
  expect(await installed).toMatchObject({ folderName: 'watcher' });
  await plugins.uninstall.mutate({ folderName: 'watcher' });
});
