import { expect, it } from 'vitest';
import { expectAccessible } from '../accessibility.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;
const pictures = process.env.SCREENSHOTS;

const tool = (name: string) => `mcp__nk-builtin__nk__${name}`;
const open = (page: string) => ({
  name: tool('action'),
  input: { key: `nuvikwork.settings.${page}`, action: 'open' },
});

async function check(name: string): Promise<void> {
  await expectAccessible(person.page, `self-control-${name}`);
  if (pictures) await person.page.screenshot({ path: `${pictures}/self-control-${name}.png` });
}

/** Returns what the model has last been told, and the names of its tools. */
async function readLastRequest() {
  const requests = (await device.control('requests', { path: '/v1/messages' })) as {
    body: { messages: unknown[]; tools: { name: string }[] };
  }[];
  const { messages, tools } = requests.at(-1)!.body;
  return { told: JSON.stringify(messages.at(-1)), tools: tools.map(({ name }) => name) };
}

it('switches to the dark theme, and opens the keyboard settings only if the user agrees', async () => {
  const { page } = person;
  const readTheme = () => page.evaluate(() => document.documentElement.dataset.theme);
  expect(await readTheme()).toBe('light');
  const input = {
    key: 'nuvikwork.settings.preferences',
    action: 'update',
    params: { themeBrightness: 'dark' },
  };
  await device.control('answers', [
    { toolCalls: [{ name: tool('action'), input }, open('keyboard')] },
    { text: 'It is dark now. You did not want to see the keyboard settings.' },
  ]);
  await person.startTask('Switch to the dark theme and open the keyboard settings');
  await person.sees('Open “Settings › Keyboard shortcuts”?');
  await expect.poll(readTheme).toBe('dark');
  await check('question');
  await person.button('Deny').click();
  await person.sees('It is dark now.');
  await page
    .frameLocator('iframe')
    .frameLocator('iframe')
    .getByText('System default → Dark')
    .waitFor();
  await check('result');

  await device.control('answers', [{ toolCalls: [open('about')] }, { text: 'There you are' }]);
  await person.say('Then show me the version');
  await person.button('Approve').click();
  await person.sees('Data folder');
});

it('asks before an agent moves its commands out of the virtual machine', async () => {
  const input = { key: 'nuvikwork.settings.vm', action: 'disable' };
  await device.control('answers', [
    { toolCalls: [{ name: tool('action'), input }] },
    { text: 'It stays as it is' },
  ]);
  await person.startTask('Switch off the virtual machine');
  await person.sees('Switch off “Virtual machine”?');
  await check('approval');
  await person.button('Deny').click();
  await person.sees('It stays as it is');
  expect((await readLastRequest()).told).toContain('interaction.user-rejected');
});

it('leaves the application alone once the user has said so', async () => {
  const { page } = person;
  await person.openView('Connectors');
  const control = page.getByRole('switch', { name: 'Control of this application' });
  await control.waitFor();
  await check('connectors');
  await control.scrollIntoViewIfNeeded();
  await check('setting');
  await control.click();
  await expect.poll(() => device.rpc.selfControl.isEnabled.query()).toBe(false);
  await device.control('answers', [
    { toolCalls: [open('keyboard')] },
    { text: 'I cannot do that' },
  ]);
  await person.startTask('Open the keyboard settings');
  await person.sees('I cannot do that');
  expect((await readLastRequest()).tools).not.toContain(tool('action'));
});
