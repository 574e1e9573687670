import path from 'node:path';
import { expect, it } from 'vitest';
import { meetPerson } from './meet-person.ts';

const person = meetPerson();
const { device } = person;
const server = path.resolve('src/main/lib/mcp/test/echo-server.mjs');

it('gives the agent the tools of a connector until it is switched off or gone', async () => {
  const openSettings = async (): Promise<void> => {
    await person.page.getByRole('button', { name: /^Account/ }).click();
    await person.page.getByRole('menuitem', { name: 'Settings' }).click();
    await person.page.getByText('Connectors', { exact: true }).click();
  };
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

  await openSettings();
  await person.sees('Not supported on this system. It needs macOS or Windows.');
  expect(await person.page.getByRole('switch', { name: 'Computer use' }).isDisabled()).toBe(true);
  await person.button('Add a connector').click();
  await person.page.getByLabel('Name', { exact: true }).fill('Diary');
  await person.page.getByLabel('Command').fill(`node '${server}'`);
  await person.button('Connect').click();
  await person.sees(/Connected · \d tools/);
  expect(await tryTool('Worked')).toContain('You said: plums');

  const control = person.page.getByRole('switch', { name: 'Diary' });
  await openSettings();
  await control.click();
  await person.page.getByText('Off', { exact: true }).waitFor();
  expect(await tryTool('Was off')).toContain(`There is no tool ${call.name}`);

  await openSettings();
  await control.click();
  await person.sees(/Connected · \d tools/);
  const listServers = () => device.processes().filter(({ command }) => command.includes(server));
  const [before] = listServers();
  await person.button('More options for Diary').click();
  await person.page.getByRole('menuitem', { name: 'Reconnect' }).click();
  await expect
    .poll(() => listServers().map(({ pid }) => pid === before?.pid), { timeout: 10_000 })
    .toEqual([false]);
  await person.button('More options for Diary').click();
  await person.page.getByRole('menuitem', { name: 'Remove' }).click();
  await person.button('Remove').click();
  await person.sees('No connectors yet');
  expect(await tryTool('Was gone')).toContain(`There is no tool ${call.name}`);
  expect(listServers()).toEqual([]);
});
