import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;
const { skills, plugins, agent } = device.rpc;

const kit = { folderName: 'project-planner', connectorId: 'workdays' };

it('follows the command of a market plugin with its skill and its connector', async () => {
  await agent.setMode.mutate({ mode: 'full_access' });
  const { plugins: offered } = await plugins.listMarketPaginated.query();
  const { marketPluginId } = offered.find(({ folderName }) => folderName === kit.folderName)!;
  expect(await plugins.installSelectedMarket.mutate({ marketPluginId })).toMatchObject({
    success: true,
    folderName: kit.folderName,
  });
  await plugins.setConnectorEnabled.mutate({ ...kit, enabled: true });
  await expect
    .poll(() => plugins.inspectConnectorReadiness.query(kit))
    .toMatchObject({ connected: true });

  const input = { date: '2026-12-24', days: 1, holidays: ['2026-12-25'] };
  await device.control('answers', [
    { toolCalls: [{ name: 'Skill', input: { skill: 'project-planner:project-plan' } }] },
    { toolCalls: [{ name: 'mcp__nk-builtin__workdays__add_working_days', input }] },
    { text: 'The plan is ready' },
  ]);
  await person.startTask('/project-planner:plan Move the office');
  await person.sees('The plan is ready');
  const requests = (await device.control('requests', { path: '/v1/messages' })) as unknown[];
  const request = JSON.stringify(requests.at(-1));
  expect(request).toContain('Make a project plan for: Move the office');
  expect(request).toContain('Never calculate dates yourself.');
  expect(request).toContain('2026-12-28');

  // An update keeps the connector switched on.
  await plugins.installSelectedMarket.mutate({
    marketPluginId,
    targetFolderName: kit.folderName,
  });
  const [installed] = await plugins.listInstalledUnified.query();
  expect(installed).toMatchObject({ connectors: [{ id: kit.connectorId, disabled: false }] });
});

it('offers a skill of the market to the agent until it is removed', async () => {
  await skills.installMarket.mutate({ folderName: 'clear-email' });
  expect(await skills.listMarket.query({ keyword: 'email' })).toMatchObject({
    skills: [{ id: 'clear-email', installed: true, hasUpdate: false }],
    isOffline: false,
  });
  await device.control('answers', [
    { toolCalls: [{ name: 'Skill', input: { skill: 'clear-email' } }] },
    { text: 'Here is your email' },
  ]);
  await person.startTask('Remind Lindner of the offer');
  await person.sees('Here is your email');

  const { shareId } = await skills.shareSkill.mutate({ folderName: 'clear-email' });
  await skills.deleteUserSkill.mutate({ folderName: 'clear-email' });
  const { previewToken } = await skills.previewSharedSkill.mutate({ shareId });
  const shared = await skills.installSharedSkill.mutate({ shareId, previewToken });
  expect(shared).toMatchObject({ folderName: 'clear-email' });
});
