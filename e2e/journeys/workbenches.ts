import { spawnSync } from 'node:child_process';
import { expect, it } from 'vitest';
import { generateAdaptorToolName } from '#main/lib/mcp/gateway/tool-registry.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;
const pictures = process.env.SCREENSHOTS;

const server = { name: 'meeting-times', displayName: 'Meeting times' };
const tool = (name: string): string => builtinToolPrefix + generateAdaptorToolName(server, name);

/** Returns the page of the workbench beside the task. */
const view = () =>
  person.page.frameLocator('iframe[title="Meeting times"]:visible').frameLocator('iframe');

/** Returns what the model was last sent for the conversation. What is asked beside it has few tools or none. */
async function readLastRequest(): Promise<string> {
  const requests = (await device.control('requests', { path: '/v1/messages' })) as {
    body: { tools?: unknown[] };
  }[];
  return JSON.stringify(requests.findLast(({ body: { tools = [] } }) => tools.length > 5));
}

async function readLastTools(): Promise<string[]> {
  const { body } = JSON.parse(await readLastRequest()) as { body: { tools: { name: string }[] } };
  return body.tools.map(({ name }) => name);
}

it('gives a task the tools and the page of an installed workbench', async () => {
  const { page } = person;
  await person.openView('Apps');
  await page.getByText('Task apps', { exact: true }).click();
  await person.button('Install Meeting times').click();
  await person.sees('“Meeting times” is installed.');
  await person.button('Use Meeting times in a new task').click();

  const people = [
    { name: 'Ann', timeZone: 'Europe/Berlin' },
    { name: 'Ben', timeZone: 'America/New_York' },
  ];
  await device.control('answers', [
    { toolCalls: [{ name: tool('save_people'), input: { people } }] },
    { toolCalls: [{ name: tool('find_meeting_times'), input: { firstDay: '2027-03-01' } }] },
    { text: 'Monday at three suits both' },
  ]);
  await person.composer.fill('When can Ann in Berlin and Ben in New York meet?');
  await person.composer.press('Enter');
  await person.button('Approve').click();
  await person.sees('Monday at three suits both');
  expect(await readLastRequest()).toContain('Mon 2027-03-01 15:00');

  // The agent and the page share one list, and the page follows the agent.
  await view().getByText('America/New_York · 09:00–17:00').waitFor();
  await view().getByLabel('Name').fill('Cho');
  await view().getByRole('button', { name: 'Add' }).click();
  await view().getByText('Cho').waitFor();
  await view().getByLabel('Name').fill('Dan');
  await person.openView('Add-ons');
  await page.goBack();
  expect(await view().getByLabel('Name').inputValue()).toBe('Dan');
  const again = {
    toolCalls: [{ name: tool('find_meeting_times'), input: { firstDay: '2027-03-01' } }],
  };
  await device.control('answers', [again, { text: 'All three' }]);
  await person.say('Does it suit Cho too?');
  await person.sees('All three');
  expect(await readLastRequest()).toContain('Cho');
  if (pictures) await page.screenshot({ path: `${pictures}/workbench.png` });

  await person.choose('Task app', 'No task app');
  await view().locator('#people').waitFor({ state: 'detached' });
  await device.control('answers', [{ text: 'Without the list' }]);
  await person.say('And without the workbench?');
  await person.sees('Without the list');
  expect(await readLastTools()).not.toContain(tool('save_people'));
  await person.choose('Task app', 'Meeting times');
  await view().getByText('Cho').waitFor();
});

it('takes the packages of an identity away when another one signs in', async () => {
  expect(findProcesses()).not.toEqual([]);
  await device.signIn('robin');
  await expect.poll(findProcesses).toEqual([]);
  await view().locator('#people').waitFor({ state: 'detached' });
  await person.openView('Apps');
  await person.page.getByText('Task apps', { exact: true }).click();
  await person.button('Install Meeting times').waitFor();
});

/** Returns the processes in which the code of packages runs on this device. */
function findProcesses(): string[] {
  const { stdout } = spawnSync('pgrep', ['-f', `${device.home}.*uvt-workbench-bootstrap`]);
  return stdout.toString().split('\n').filter(Boolean);
}
