import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;
const { marketplace, mcp, plugins, skills } = device.rpc;
const organisation = 'org-harbour';
const kit = 'project-kickoff';
const locked = 'MANAGED_RESOURCE_LOCKED';

const switchTo = async (account: RegExp): Promise<void> => {
  await person.workAs(account);
};

const listSkills = async (): Promise<string[]> =>
  (await skills.list.query()).map(({ folderName }) => folderName);

/** Changes what the organisation requires, and tells the member's computer. */
const require = async (required: object): Promise<void> => {
  await device.control('organisation-market', { organisation, ...required });
  const { userId } = await device.rpc.auth.status.query();
  await device.control('notifications', {
    userId,
    event: { event_type: 'market_settings.changed' },
  });
};

it('gives members what their organisation requires', async () => {
  expect(await listSkills()).not.toContain('house-style');
  await switchTo(/Harbour Studio/);
  await expect.poll(listSkills).toContain('house-style');
  await device.control('answers', [{ text: 'Checked' }]);
  await person.startTask('Check this letter');
  await person.sees('Checked');
  const requests = (await device.control('requests', { path: '/v1/messages' })) as unknown[];
  expect(JSON.stringify(requests.at(-1))).toContain('house-style');
});

it('offers the organisation’s own plugins', async () => {
  expect(await marketplace.enterpriseBootstrap.query({ contentType: 'plugins' })).toMatchObject({
    eligible: true,
  });
  await marketplace.installEnterprisePlugin.mutate({ item: { id: kit } });
  const installed = await plugins.listInstalledUnified.query();
  expect(installed).toMatchObject([{ folderName: kit, source: 'enterprise' }]);
});

it('shares a connector with colleagues, and installs it where it is required', async () => {
  const findConnectors = async () => JSON.stringify(await mcp.getAllMcpConfig.query());
  const crm = { serverName: 'crm' };
  const config = { type: 'http', url: 'http://127.0.0.1:9/mcp' } as const;
  await mcp.createCustomMcpServer.mutate({ ...crm, config });
  await marketplace.submitEnterpriseConnector.mutate({ ...crm, displayName: 'Our CRM' });
  await mcp.removeServer.mutate(crm);
  expect(await findConnectors()).not.toContain('crm');
  const item = { id: 'crm' };
  expect(await marketplace.installEnterpriseConnector.mutate({ item })).toMatchObject({
    serverNames: ['crm'],
  });
  expect(await findConnectors()).toContain('Our CRM');
  await require({ skills: ['house-style'], connectors: ['crm'], plugins: [kit] });
  // Once the plugin is locked, the member's computer has read what is required.
  const replace = () => marketplace.installEnterprisePlugin.mutate({ item: { id: kit } });
  await expect.poll(() => replace().then(() => 'replaced', String)).toContain(locked);
});

it('takes back what is no longer required, and gives other accounts none of it', async () => {
  const required = { skills: ['client-brief'], plugins: [kit] };
  await require({ ...required, entries: [{ resource_type: 'skill' }] });
  await expect.poll(listSkills).toContain('client-brief');
  expect(await listSkills()).toContain('house-style');
  await expect(skills.deleteUserSkill.mutate({ folderName: 'client-brief' })).rejects.toThrow(
    locked,
  );
  await expect(plugins.uninstall.mutate({ folderName: kit })).rejects.toThrow(locked);
  await require({});
  await expect.poll(listSkills).not.toContain('house-style');
  await expect.poll(listSkills).not.toContain('client-brief');
  await expect
    .poll(async () => JSON.stringify(await mcp.getAllMcpConfig.query()))
    .not.toContain('crm');
  await switchTo(/Personal/);
  await expect.poll(() => plugins.listInstalledUnified.query()).toEqual([]);
});
