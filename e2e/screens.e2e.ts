/* oxlint-disable vitest/expect-expect -- `expectScreen` and `expectMenu` hold the assertions */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, describe, it } from 'vitest';
import { meetPerson } from './meet-person.ts';
import { expectScreenOf, wide } from './screen-check.ts';
import { suggestSkill } from './suggest-skill.ts';

// Visits every screen and dialog in both themes. With SCREENSHOTS=<folder>, it also saves a picture of each.

const person = meetPerson({ isSignedIn: false, hasTestAccounts: false });
const { device } = person;
const expectScreen = expectScreenOf(person);

async function expectMenu(name: string, button: string | RegExp): Promise<void> {
  await person.button(button).click();
  await person.page.getByRole('menu').waitFor();
  await expectScreen(name, { isPopup: true });
  await person.page.keyboard.press('Escape');
}

const openSettingsPage = (name: string): Promise<void> =>
  person.page
    .getByRole('navigation', { name: 'Settings' })
    .getByRole('button', { name, exact: true })
    .click();

describe('every screen is accessible', () => {
  beforeAll(async () => {
    await person.page.setViewportSize(wide);
    mkdirSync(path.join(device.home, 'Harvest'));
    writeFileSync(path.join(device.home, 'notes.txt'), 'Notes');
  });

  it('sign-in and new task', async () => {
    await person.button('Sign in').waitFor();
    await expectScreen('sign-in');
    const signInPage = await person.openSignInPage();
    await expectScreen('sign-in-waiting');
    await expectScreen('sign-in-page', { page: signInPage, isPopup: true });
    await signInPage.getByRole('button', { name: /^Continue as/ }).click();
    await person.button('Create a sample report').waitFor();
    await expectScreen('new-task');
    await expectMenu('account-menu', /^Account/);
    await expectMenu('permission-menu', /^Permissions/);
    await expectMenu('model-menu', /^Model/);
    await expectMenu('plus-menu', 'Attach files and more');
    await person.composer.pressSequentially('/');
    await person.page.getByRole('option').first().waitFor();
    await expectScreen('slash-menu', { isPopup: true });
    await person.composer.fill('@');
    await person.page.getByRole('option').first().waitFor();
    await expectScreen('mention-menu', { isPopup: true });
    await person.composer.fill('');
    await person.composer.click({ button: 'right' });
    await person.page.getByRole('menu').waitFor();
    await expectScreen('edit-menu', { isPopup: true });
    await person.page.keyboard.press('Escape');
    await person.openFromAccountMenu('Change name');
    await person.page.getByRole('textbox', { name: 'Your name' }).waitFor();
    await expectScreen('rename-account');
    await person.button('Cancel').click();
  });

  it('projects and the folder picker', async () => {
    await person.button('New project').click();
    await expectScreen('project-dialog');
    await person.button('Choose a folder').click();
    await person.button('Home').click();
    await person.page.getByRole('option', { name: 'Harvest' }).waitFor();
    await expectScreen('folder-picker');
    await person.button('Choose').click();
    await person.button('Use it anyway').waitFor();
    await expectScreen('home-warning');
    await person.page.keyboard.press('Escape');
    await person.page.getByRole('option', { name: 'Harvest' }).dblclick();
    await person.sees('This folder is empty.');
    await expectScreen('empty-folder');
    await person.button('Choose').click();
    // The dialog shows the folder now, and has taken its name.
    await person.button('Add a folder').waitFor();
    await person.button('Create').click();
    await person.page
      .getByRole('main')
      .getByRole('button', { name: /Harvest/ })
      .waitFor();
  });

  it('a conversation', async () => {
    await person.say('Write a report about this folder');
    await person.button('Approve').waitFor();
    await expectScreen('approval');
    await person.button('Approve').click();
    await person.button('Show practice-report.md').waitFor();
    await person.button('Stop').waitFor({ state: 'hidden' });
    await expectScreen('conversation');
    await person.button('Show practice-report.md').click();
    await person.page.getByRole('tabpanel').getByRole('heading').first().waitFor();
    await expectScreen('file-preview');
    await person.button('Hide the panel').click();

    await device.control('answers', [
      { text: '- [x] Done\n- [ ] Open\n\n| a |\n|-|\n| 1 |\n\n```js\nlet end;\n```' },
    ]);
    await person.startTask('Show formatting');
    await person.page.getByRole('checkbox').first().waitFor();
    await expectScreen('markdown');
    await device.control('answers', [{ error: { status: 400, message: 'Out of order' } }]);
    await person.say('Go on');
    await person.page.getByRole('alert').getByRole('button').first().waitFor();
    await expectScreen('failure');
    await person.startTask('Ask me something');
    await person.page.getByRole('radio').first().waitFor();
    await expectScreen('question');
    await expectMenu('task-menu', 'Task options');
  });

  it('search, archive and trash', async () => {
    await person.button('Search').click();
    await person.page.getByRole('combobox').fill('report');
    await person.page.getByRole('option').first().waitFor();
    await expectScreen('search');
    await person.page.keyboard.press('Escape');
    await person.button('Task options').click();
    await person.page.getByRole('menuitem', { name: 'Move to trash' }).click();
    // The pointer keeps the toast from fading out while its contrast is measured.
    await person.button('Undo').hover();
    await expectScreen('toast', { isPopup: true });
    await person.page.mouse.move(0, 0);
    await person.button('Undo').waitFor({ state: 'detached' });
    await person.openFromAccountMenu('Archive');
    await person.sees('No archived tasks');
    await expectScreen('archive');
    await person.openFromAccountMenu('Trash');
    await person.button('Empty trash').waitFor();
    await expectScreen('trash');
    await person.button('Empty trash').click();
    await expectScreen('confirmation');
    await person.button('Cancel').click();
  });

  it('settings', async () => {
    await person.openFromAccountMenu('Settings');
    const pages = person.page.getByRole('navigation', { name: 'Settings' }).getByRole('button');
    await pages.first().waitFor();
    for (const name of await pages.allInnerTexts()) {
      await openSettingsPage(name);
      await expectScreen(`settings-${name}`);
    }
    await openSettingsPage('General');
    await person.page.getByRole('combobox', { name: 'Theme' }).click();
    await expectScreen('select', { isPopup: true });
    await person.page.keyboard.press('Escape');

    await openSettingsPage('Voice input');
    await person.button('Connect').click();
    await expectScreen('speech-server');
    await person.button('Cancel').click();
    const { voice } = device.rpc;
    await voice.addHotword.mutate({ text: 'Offizz' });
    await person.button('Edit: Words and names').click();
    await person.sees('Offizz');
    await expectScreen('voice-words');
    await person.button('Close').click();

    await openSettingsPage('About');
    await person.button('View').click();
    await expectScreen('licences');
    await person.button('Close').click();
  });

  it('memory', async () => {
    const { page } = person;
    const remember = (input: object) => ({
      toolCalls: [{ name: 'mcp__nk-builtin__memory', input: { action: 'add', ...input } }],
    });
    const note =
      'Compared three caterers for the summer party.\n\n- Lima Kitchen: 18 a head\n- Tea & Co: 15 a head\n- Old Mill: 22 a head\n\nThe offer from Tea & Co is open until Friday.';
    await device.control('answers', [
      remember({
        target: 'user',
        content: 'I write to customers in Spanish',
        importance: 'critical',
      }),
      remember({ target: 'memory', content: 'The summer party is on 12 June, in the garden.' }),
      remember({ target: 'daily', title: 'Summer party', content: note }),
      { text: 'The offers are compared.' },
    ]);
    await person.startTask(
      'Compare the offers for the summer party. The summer party is on 12 June, in the garden. I write to customers in Spanish',
    );
    await person.sees('The offers are compared.');
    await person.button('Stop').waitFor({ state: 'hidden' });
    await expectScreen('memory-steps');
    const chatId = new URLSearchParams(page.url().split('?').at(-1)).get('chatId')!;
    const task = await device.rpc.chats.get.query({ id: chatId });
    suggestSkill(device, task!.subChats[0]!.id, 'compare-offers');
    await page.reload();
    await person.button('1 skill suggestion').waitFor();
    await expectScreen('memory-hint');
    await person.button('View memory').first().click();
    await person.sees('I write to customers in Spanish');
    await expectScreen('memory');
    await person.button('Add').click();
    await expectScreen('memory-add');
    await person.button('Cancel').click();
    await expectMenu('memory-menu', 'More options');
    await page.getByRole('tab', { name: 'Instructions' }).click();
    const instructions = page.getByRole('textbox', { name: 'Always follow these instructions' });
    await instructions.fill('Write dates as 1 March 2026.');
    await expectScreen('memory-instructions');
    const { revision } = await device.rpc.awareness.readFile.query({ name: 'AGENTS.md' });
    const other = { name: 'AGENTS.md', content: 'Write prices in euros.', revision };
    await device.rpc.awareness.saveFile.mutate(other);
    await person.button('Save my version').waitFor();
    await expectScreen('memory-conflict');
    await person.button('Use the other version').click();
    await page.getByRole('tab', { name: /^Skill suggestions/ }).click();
    await person.button('Create the skill').waitFor();
    await expectScreen('memory-suggestions');
    await page.getByRole('tab', { name: 'Activity' }).click();
    await person.sees('Recent activity');
    await expectScreen('memory-activity');
    const switchCloud = (enabled: boolean) =>
      device.control('configuration', {
        namespace: 'feature',
        key: 'memory.cloud',
        value: { enabled },
      });
    await switchCloud(true);
    await person.sees('Keep your memory in the cloud?');
    await page.keyboard.press('Escape');
    await page.reload();
    await person.button('Move to the cloud…').waitFor();
    await expectScreen('memory-cloud');
    await switchCloud(false);
  });

  it('skills and plugins', async () => {
    const { page } = person;
    const openMenu = () =>
      page.getByRole('article').getByRole('button', { name: /^More options for/ });
    await person.openView('Skills');
    await person.button('Install Weekly report').click();
    await person.sees('“Weekly report” is installed');
    await expectScreen('skill-market');
    await person.button('Clear email').click();
    await page.getByText('Instructions for the agent').click();
    await expectScreen('skill-offer');
    await person.button('Back').click();
    await person.button('Weekly report').click();
    await person.button('Use').waitFor();
    await expectScreen('skill');
    await openMenu().click();
    await page.getByRole('menuitem', { name: 'Share…' }).click();
    await person.button('Copy link').waitFor();
    await expectScreen('skill-share');
    await person.button('Close').click();
    await person.button('Use').click();
    await expectScreen('skill-examples');
    await person.button('Cancel').click();
    await person.button('Back').click();
    await page.getByRole('tab', { name: /^Installed/ }).click();
    await expectScreen('skills');
    await expectMenu('skill-ways', 'Add a skill');
    await person.button('Add a skill').click();
    await page.getByRole('menuitem', { name: 'From a link…' }).click();
    await person.button('Continue').click();
    await expectScreen('skill-link');
    await person.button('Close').click();

    await person.button('Plugins').click();
    await person.button('Install Project planner').waitFor();
    await expectScreen('plugin-market');
    await person.button('Project planner').click();
    await page.getByText('Makes a project plan').waitFor();
    await expectScreen('plugin-offer');
    await person.button('Install Project planner').click();
    await person.button('Use').waitFor();
    await expectScreen('plugin');
    await person.button(/^Project plan/).click();
    await expectScreen('plugin-document');
    await person.button('Close').click();
    await person.button('Back').click();
    await page.getByRole('tab', { name: /^Installed/ }).click();
    await expectScreen('plugins');
  });

  it('knowledge bases', async () => {
    const { page } = person;
    await person.openView('Knowledge bases');
    await person.sees('No knowledge bases yet');
    await expectScreen('knowledge-bases-none');
    await person.button('New knowledge base').click();
    await page.getByLabel('Name').fill('Travel');
    await expectScreen('knowledge-base-new', { isPopup: true });
    await person.button('Create').click();
    await person.sees('No documents yet');
    await expectScreen('knowledge-base-empty');
    const files = [
      { name: 'rules.md', text: '# Hotels\n\nUp to 120 a night.\n\n# Trains\n\nSecond class.' },
      { name: 'scan.pdf', text: 'no pdf' },
      { name: 'film.mp4', text: 'x' },
    ].map(({ name, text }) => ({ name, mimeType: '', buffer: Buffer.from(text) }));
    await page.locator('input[type=file][accept]').setInputFiles(files);
    await person.sees('Some files were not added');
    await person.sees(/file may be damaged/);
    await expectScreen('knowledge-base');
    await person.button('Close').click();
    await person.button('Add').click();
    await page.getByRole('menuitem', { name: 'Note' }).click();
    await page.getByLabel('Name', { exact: true }).fill('Visas');
    await page.getByLabel('Text', { exact: true }).fill('Ask Kim first.');
    await person.button('Save').click();
    await person.sees('Visas');
    await page.getByRole('checkbox', { name: 'Select “rules.md”' }).click();
    await expectScreen('knowledge-base-selected');
    await person.button('rules.md').click();
    await person.sees('Second class.');
    await expectScreen('knowledge-base-source');
    await person.button('Documents').click();
    await person.button('Actions for “Travel”').click();
    await page.getByRole('menuitem', { name: 'Members' }).click();
    await person.sees('Owner');
    await expectScreen('knowledge-base-members');
    await person.button('Cancel').click();
    await person.button('All knowledge bases').click();
    await person.sees('My knowledge bases');
    await expectScreen('knowledge-bases');
  });

  it('connectors', async () => {
    const { page } = person;
    await person.openView('Connectors');
    await person.sees('No connectors yet');
    await expectScreen('connectors-none');
    await person.button('Browse the market').click();
    await person.button('Notion').waitFor();
    await expectScreen('connector-market');
    await person.button('Notion').click();
    await person.button('Install Notion').waitFor();
    await expectScreen('connector-offer');
    await page.keyboard.press('Escape');
    await page.getByRole('searchbox').fill('brave');
    await person.button('Brave Search').click();
    await person.button('Install Brave Search').click();
    await person.sees('Enter a value.');
    await expectScreen('connector-offer-key');
    await page.keyboard.press('Escape');

    await person.button('More ways to add').click();
    await page.getByRole('menu').waitFor();
    await expectScreen('connector-ways', { isPopup: true });
    await page.getByRole('menuitem', { name: /^Import connectors/ }).click();
    const imported = { mcpServers: { Calendar: { url: 'http://127.0.0.1:9/mcp' } } };
    await page.getByLabel('Or paste the text').fill(JSON.stringify(imported));
    await page.getByRole('checkbox', { name: /Calendar/ }).waitFor();
    await expectScreen('connector-import');
    await person.button('Add 1 connector').click();

    await person.button('Add your own').click();
    await person.button('Connect').click();
    await expectScreen('connector-dialog');
    await page.getByLabel('Name', { exact: true }).fill('Diary');
    const server = path.resolve('src/main/lib/mcp/test/echo-server.mjs');
    await page.getByLabel('Command', { exact: true }).fill(`node '${server}'`);
    await person.button('Connect').click();
    await person.button(/Connected/).click();
    await person.sees('Connection failed');
    await expectScreen('connectors');
  });

  it('the assistant', async () => {
    await person.openView('Assistant');
    await person.page.getByLabel('What should it be called?').fill('Robin');
    await expectScreen('assistant-onboarding');
    await person.button('Get started').click();
    await person.sees('Hello, I am Robin');
    await expectScreen('assistant-start');
    const resources = person.page.getByRole('main');
    await resources.getByRole('button', { name: 'Connectors', exact: true }).click();
    await person.button('Find connectors').click();
    await person.page.getByRole('dialog').getByRole('searchbox').waitFor();
    await expectScreen('assistant-connector-catalogue');
    await person.page.keyboard.press('Escape');
    await expectScreen('assistant-connectors');
    await resources.getByRole('button', { name: 'Tasks', exact: true }).click();
    await person.sees('No tasks yet');
    await expectScreen('assistant-tasks');
  });
});
