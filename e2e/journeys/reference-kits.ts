import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf } from '../screen-check.ts';

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);

const manage = (input: object) => ({
  toolCalls: [{ name: 'mcp__nk-builtin__reference_kit_manage', input }],
});
const kitButton = (name: string) =>
  person.page.getByRole('main').getByRole('button', { name, exact: true });

/** Returns whether the sidebar leads to the kits, directly or from its menu. */
async function hasKitsEntry(): Promise<boolean> {
  const sidebar = person.page.getByRole('navigation', { name: 'Sidebar' });
  if (await sidebar.getByRole('button', { name: 'Reference kits' }).isVisible()) return true;
  const more = sidebar.getByRole('button', { name: 'More', exact: true });
  if (!(await more.isVisible())) return false;
  await more.click();
  await person.page.getByRole('menuitem').first().waitFor();
  const entries = await person.page.getByRole('menuitem').allInnerTexts();
  await person.page.keyboard.press('Escape');
  return entries.includes('Reference kits');
}

interface ModelRequest {
  body: { messages: unknown[]; tools?: { name: string }[] };
}

async function readLastRequest(): Promise<ModelRequest['body']> {
  const requests = await device.control('requests', { path: '/v1/messages' });
  return (requests as ModelRequest[]).at(-1)!.body;
}

async function draw(name: string, background: string): Promise<string> {
  const file = path.join(device.home, name);
  const create = { width: 900, height: 600, channels: 3, background } as const;
  writeFileSync(file, await sharp({ create }).png().toBuffer());
  return file;
}

/** Lets the agent call the tool in the open task, and returns the result that the model got. */
async function letAgentManage(input: object, answer: string): Promise<Record<string, string>> {
  await device.control('answers', [manage(input), { text: answer }]);
  await person.say('Go on');
  await person.sees(answer);
  const [, json = '{}'] =
    /("{\\"action.*?}")/.exec(JSON.stringify((await readLastRequest()).messages.at(-1))) ?? [];
  return JSON.parse(JSON.parse(json) as string) as Record<string, string>;
}

function findFolder(name: string): string {
  const found = readdirSync(device.home, { recursive: true, encoding: 'utf8' }).find(
    (file) => path.basename(file) === name && !file.includes('node_modules'),
  );
  return path.join(device.home, found!);
}

it('shows nothing of kits outside the e-commerce edition', async () => {
  await device.control('answers', [{ text: 'Hello.' }]);
  await person.startTask('Hello');
  await person.sees('Hello.');
  expect(JSON.stringify(await readLastRequest())).not.toMatch(/reference.kit/i);
  expect(await hasKitsEntry()).toBe(false);
  await person.chooseEdition('E-commerce');
  await expect.poll(hasKitsEntry).toBe(true);
  await person.openView('Reference kits');
  await person.sees('No reference kits yet');
  await expectScreen('reference-kits-empty');
  await person.page.getByRole('tab', { name: 'Market' }).click();
  await person.sees('The market has no kits');
  await expectScreen('reference-kits-market-empty');
});

it('makes a kit from two attached pictures, which the agent reads in the next message', async () => {
  const pictures = [await draw('front.png', 'teal'), await draw('back.png', 'orange')];
  await device.control('answers', [
    manage({
      action: 'create',
      name_display: 'Summer look',
      description: 'Bright colours for the summer shop',
      markdown: '# Style\n\n![Front](assets/front.png)\n\nTeal in front, orange behind.',
      assets: pictures,
      covers: [pictures[0]],
    }),
    { text: 'The kit is ready.' },
  ]);
  await person.openView('Reference kits');
  await person.page.getByRole('main').locator('input[type=file]').setInputFiles(pictures);
  await expect.poll(() => person.page.locator('img[src*="local-file"]').count()).toBe(2);
  expect(await person.composer.inputValue()).toBe('Make a reference kit from these files');
  await person.composer.press('Enter');
  await person.button('Approve').click();
  await person.sees('The kit is ready.');
  await person.sees('Made the reference kit');
  expect(JSON.stringify(await readLastRequest())).toContain('reference-kit-creator');

  await device.control('answers', [
    manage({ action: 'read', name: 'summer-look' }),
    manage({ action: 'read', name: 'summer-look', file: 'assets/back.png' }),
    // The user need not approve this.
    {
      toolCalls: [
        {
          name: 'Read',
          input: { file_path: path.join(findFolder('summer-look'), 'assets/front.png') },
        },
      ],
    },
    { text: 'It has an orange back.' },
  ]);
  await person.composer.click();
  await person.page.keyboard.type('/summer');
  await person.page.getByRole('option', { name: /Summer look/ }).waitFor();
  await expectScreen('reference-kits-slash-menu', { isPopup: true });
  await person.page.keyboard.press('Enter');
  await person.page.keyboard.type('What colour is the back?');
  await person.page.keyboard.press('Enter');
  await person.sees('It has an orange back.');
  const conversation = JSON.stringify((await readLastRequest()).messages);
  expect(conversation).toContain(
    String.raw`Selected reference kit: {\"name\":\"summer-look\"}. Read on demand with reference_kit_manage (action=read).`,
  );
  expect(conversation).toContain('Teal in front, orange behind.');
  expect(conversation).toContain('image/png');
  await person.page.getByRole('article').getByText('@Summer look', { exact: true }).waitFor();
  await expectScreen('reference-kits-conversation');
});

it('refuses files that the user has not chosen', async () => {
  const other = await draw('private.png', 'black');
  const input = {
    action: 'create',
    name_display: 'Other',
    description: '',
    markdown: '',
    assets: [other],
  };
  await device.control('answers', [manage(input), { text: 'I may not.' }]);
  await person.say(`Take @[file:external:${other}]`);
  await person.button('Approve').click();
  await person.sees('I may not.');
  expect(JSON.stringify((await readLastRequest()).messages.at(-1))).toContain('cannot be used');
});

it('shows, renames and uses a kit in the window, by keyboard too', async () => {
  const { keyboard } = person.page;
  await person.openView('Reference kits');
  await kitButton('Summer look').waitFor();
  await expect
    .poll(() =>
      person.page
        .locator('main img')
        .evaluateAll((all: HTMLImageElement[]) => all.map(({ naturalWidth }) => naturalWidth)),
    )
    .toEqual([640]);
  await expectScreen('reference-kits');
  await person.button('Actions for “Summer look”').focus();
  await keyboard.press('Enter');
  await person.page.getByRole('menuitem', { name: 'Rename' }).waitFor();
  await expectScreen('reference-kits-menu', { isPopup: true });
  await person.page.getByRole('menuitem', { name: 'Rename' }).press('Enter');
  await person.page.getByRole('textbox', { name: 'Name' }).fill('Beach look');
  await expectScreen('reference-kits-rename');
  await keyboard.press('Enter');
  await kitButton('Beach look').focus();
  await keyboard.press('Enter');
  await person.sees('Teal in front, orange behind.');
  await expectScreen('reference-kits-kit');
  await person.button('Use in a task').click();
  expect(await person.composer.inputValue()).toBe('@Beach look ');
  await person.composer.fill('');
});

it('keeps a whole kit when the application is killed in the middle of an edit', async () => {
  await device.control('answers', [{ text: 'Which change?' }]);
  await person.startTask('Change the kit');
  await person.sees('Which change?');
  const draft = await letAgentManage({ action: 'begin_edit', name: 'summer-look' }, 'Here it is.');
  const { edit_id: editId = '', directory = '' } = draft;
  writeFileSync(path.join(directory, 'kit.md'), '![](assets/large.mp4)');
  // Copying it takes long enough to be interrupted.
  writeFileSync(path.join(directory, 'assets/large.mp4'), Buffer.alloc(600 * 1024 * 1024, 1));
  renameSync(path.join(directory, 'assets/front.png'), path.join(directory, 'assets/new.png'));
  const metadata = JSON.parse(readFileSync(path.join(directory, 'kit.json'), 'utf8')) as object;
  const changed = { ...metadata, name_display: 'Winter look', covers: ['assets/new.png'] };
  writeFileSync(path.join(directory, 'kit.json'), JSON.stringify(changed));

  const recovery = path.join(path.dirname(findFolder('summer-look')), '.edit-recovery');
  await device.control('answers', [manage({ action: 'finish_edit', edit_id: editId })]);
  await person.say('Finish it');
  await person.button('Approve').click();
  const hasJournal = (): boolean => existsSync(recovery) && readdirSync(recovery).length > 0;
  await expect.poll(hasJournal, { interval: 1 }).toBe(true);
  device.application.kill('SIGKILL');
  expect(hasJournal()).toBe(true);

  await device.startApplication();
  await person.openView('Reference kits');
  await kitButton('Beach look').click();
  await person.sees('Teal in front, orange behind.');
  await person.sees('back.png');

  // The next edit removes what is left of this one, and the kit gets its changes.
  await device.control('answers', [{ text: 'Once more?' }]);
  await person.startTask('Change it again');
  await person.sees('Once more?');
  const again = await letAgentManage({ action: 'begin_edit', name: 'summer-look' }, 'Here again.');
  expect(hasJournal()).toBe(false);
  expect(readdirSync(path.join(findFolder('summer-look'), 'assets')).toSorted()).toEqual([
    'back.png',
    'covers',
    'front.png',
  ]);
  writeFileSync(path.join(again.directory!, 'kit.md'), 'Only for winter.');
  await device.control('answers', [
    manage({ action: 'finish_edit', edit_id: again.edit_id }),
    { text: 'Changed.' },
  ]);
  await person.say('Finish it now');
  await person.page.getByRole('alertdialog').getByText('Only for winter.').waitFor();
  await person.button('Approve').click();
  await person.sees('Changed.');
  await person.openView('Reference kits');
  await kitButton('Beach look').click();
  await person.sees('Only for winter.');
});

it('adds a kit that the operator offers, and deletes it again', async () => {
  device.writeServiceFiles('reference-kits/tea-house', {
    'REFERENCE_KIT.md': [
      '---',
      'name: tea-house',
      'name_en: Tea house',
      'name_cn: 茶馆',
      'description: Pictures and wording of the tea house',
      'ext: { covers: [{ path: assets/tea.png }], categories: [Food] }',
      '---',
      '![Tea](assets/tea.png) Calm and green.',
    ].join('\n'),
    'assets/tea.png': readFileSync(await draw('tea.png', 'green')),
  });
  await person.openView('Reference kits');
  await person.page.getByRole('tab', { name: 'Market' }).click();
  await person.button('Add “Tea house”').waitFor();
  await person.page.locator('main img[src^="data:image"]').waitFor();
  await expectScreen('reference-kits-market');
  await person.button('Add “Tea house”').click();
  await person.sees('Added');
  await person.page.getByRole('tab', { name: 'Your kits' }).click();
  await kitButton('Tea house').click();
  await person.sees('Calm and green.');
  await expectScreen('reference-kits-market-kit');
  await person.button('Actions for “Tea house”').click();
  await person.page.getByRole('menuitem', { name: 'Delete' }).click();
  await person.page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await kitButton('Beach look').waitFor();
  expect(await kitButton('Tea house').count()).toBe(0);

  await person.chooseEdition('Daily Work');
  await expect.poll(hasKitsEntry).toBe(false);
});
