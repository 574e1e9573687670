import { expect, it } from 'vitest';
import { expectAccessible } from '../accessibility.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const shopPrompt = 'What e-commerce work would you like to move forward today?';
const inEveryScript = (text: string) => ({ default: text, zhHans: text, zhHant: text });

const editionButton = (name = '') => person.button(new RegExp(`^Edition: ${name}`));
const sidebar = () => person.page.getByRole('navigation', { name: 'Sidebar' });

function configure(namespace: string, key: string, value: unknown) {
  return person.device.control('configuration', { namespace, key, value });
}

async function chooseEdition(name: string, role?: string): Promise<void> {
  await person.chooseEdition(name, role);
  await person.button('New task').first().click();
}

async function finishTask(words: string): Promise<void> {
  await person.device.control('answers', [{ text: ['All done.'] }]);
  await person.startTask(words);
  await person.sees('All done.');
}

async function readLastModelRequest(): Promise<string> {
  const requests = await person.device.control('requests', { path: '/v1/messages' });
  return JSON.stringify((requests as unknown[]).at(-1));
}

it('enters the e-commerce mode, keeps it across a restart and leaves it, each with its own tasks', async () => {
  await finishTask('Plan the week');
  await sidebar().getByText('Plan the week').waitFor();

  await person.openEditions();
  await expectAccessible(person.page, 'edition menu');
  await person.page.keyboard.press('Escape');
  await chooseEdition('E-commerce');
  await person.sees(shopPrompt);
  await person.sees('Your tasks will appear here.');
  await finishTask('Compare suppliers');
  expect(await readLastModelRequest()).toContain('<ecommerce_mode>');
  const prompts = await person.device.rpc.industryEditions.listHomePrompts.query({
    language: 'zh',
  });
  expect(prompts.map(({ title }) => title)).toContain('对比竞品');

  await person.device.quit();
  await person.device.startApplication();
  await editionButton('E-commerce').waitFor();
  await sidebar().getByText('Compare suppliers').waitFor();

  await chooseEdition('Daily Work');
  await sidebar().getByText('Plan the week').waitFor();
  expect(await sidebar().getByText('Compare suppliers').count()).toBe(0);
  expect(await person.page.getByText(shopPrompt).count()).toBe(0);
  await finishTask('Book a room');
  expect(await readLastModelRequest()).not.toContain('<ecommerce_mode>');
});

it('plays a sound when a task finishes while the user is away', async () => {
  await person.openFromAccountMenu('Settings');
  await person.page.getByRole('switch', { name: 'Play sounds' }).click();
  const call = { name: 'Bash', input: { command: 'touch ~/sound.txt' } };
  await person.device.control('answers', [{ toolCalls: [call] }, { text: ['Touched.'] }]);
  await person.startTask('Touch it');
  await person.button('Approve').waitFor();
  await person.page.evaluate('document.hasFocus = () => false');
  const sound = person.page.waitForResponse(/finished.*\.wav/);
  await person.button('Approve').click();
  expect((await sound).ok()).toBe(true);
  await person.button('New task').first().click();
});

it('offers an edition that the server defines, with its roles and wording', async () => {
  const identities = [{ identityTypeId: 'counsel', name: inEveryScript('Counsel') }];
  const prompt = 'Which contract shall we read?';
  await configure('industry-editions', 'configs', [{ industryCode: 'legal', prompt }]);
  await configure('industry-editions', 'editions', [
    { industryCode: 'legal', name: inEveryScript('Legal'), identities },
  ]);
  await chooseEdition('Legal', 'Counsel');
  await person.sees(prompt);
  const item = { id: 1, display_type: 'prompt', title: 'Check a contract', prompt: 'Check ' };
  const tags = [{ id: 1, name: 'Contracts', items: [item] }];
  await configure('industry-editions', 'homes', { legal: { title: 'Legal', tags } });
  // The practice model has suggestions of its own, so the window shows these only with a real one.
  const readHome = () => person.device.rpc.industryEditions.getHome.query();
  expect(await readHome()).toMatchObject({ tags: [{ items: [{ title: 'Check a contract' }] }] });

  await configure('industry-editions', 'editions', []);
  await editionButton().waitFor({ state: 'detached' });
  await expect.poll(() => person.page.getByText(prompt).count()).toBe(0);
});

it('changes a shortcut, and refuses keys that are taken', async () => {
  const { keyboard } = person.page;
  await keyboard.press('Control+,');
  await person.button('Advanced').click();
  await person.button('Keyboard shortcuts').click();
  await person.button('Edit the shortcut for New task').click();
  await person.page.getByRole('menuitem', { name: 'Change shortcut' }).click();
  const keys = person.page.getByRole('textbox', { name: 'Press the new keys' });
  await keys.press('Control+k');
  await person.sees(/already uses these keys/);
  await expectAccessible(person.page, 'shortcut dialog');
  await keys.press('Control+Shift+u');
  await keys.press('Enter');
  await keys.waitFor({ state: 'detached' });
  await expectAccessible(person.page, 'shortcuts');
  await keyboard.press('Control+Shift+u');
  await person.composer.waitFor();
  expect(await person.button('New task').textContent()).toContain('Ctrl+Shift+U');
});

it('shows a campaign on its model, and warns when the counted tokens near the limit', async () => {
  const activity = { activityId: 'spring', modelName: 'standard', tag: 'Spring offer' };
  await configure('model-activities', 'activities', [activity]);
  await person.page.reload();
  await person.button(/^Model:/).click();
  await person.sees(/Spring offer/);
  await person.page.keyboard.press('Escape');

  const change = { monthlyTokenLimit: 1 };
  await person.device.control('account-settings', { identity: 'local', change });
  await person.startTask('One more');
  await expect
    .poll(() => person.page.locator('[data-sonner-toast][data-type=warning]').count())
    .toBe(1);
});

it('follows an organisation that closes the mode and opens it again', async () => {
  await person.sees('The monthly limit is used up.');
  await person.workAs('Harbour Studio');
  await person
    .button(/^Account:/)
    .getByText(/Harbour Studio/)
    .waitFor();
  await chooseEdition('E-commerce');
  await person.sees(shopPrompt);
  const { cron } = person.device.rpc;
  await cron.create.mutate({
    name: 'Check the stock',
    schedule: { kind: 'at', at: new Date(Date.now() + 86_400_000).toJSON() },
    payload: { message: 'Count everything' },
  });

  await configure('enterprise-settings', 'industry-access', { ecommerce_enabled: false });
  await editionButton().waitFor({ state: 'detached' });
  await expect.poll(() => person.page.getByText(shopPrompt).count()).toBe(0);

  await configure('enterprise-settings', 'industry-access', { ecommerce_enabled: true });
  await person.sees(shopPrompt);
  await person.openView('Scheduled tasks');
  await person.sees('Check the stock');
  await person.sees('Paused');
});
