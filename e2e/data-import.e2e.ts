import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, it } from 'vitest';
import { createHalvoData } from '#main/lib/data-import/test/halvo-data.ts';
import { createSiblingData } from '#main/lib/data-import/test/sibling-data.ts';
import { resolveMigrationSourcePaths } from '#main/lib/data-import/sources/source-paths.ts';
import { meetPerson } from './meet-person.ts';
import { expectScreenOf, wide } from './screen-check.ts';

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);

// Both programs have been used on this computer before ours.
const halvo = createHalvoData(device.home, { sessions: 500, messages: 60 });
const secret = 'the-password-of-mail';
createSiblingData(
  resolveMigrationSourcePaths(
    {
      id: 'international',
      method: 'devizovev-app-data',
      appDataDirectoryName: 'DevizOvev',
      sdkDirectoryName: '.devizovev',
      legacyProjectRootNames: [],
    },
    { home: device.home, applicationData: path.join(device.home, '.config') },
  ),
);
writeOlderEdition({
  'awareness/default/MEMORY.md': 'Reports have tables\n§\nThe fiscal year begins in April\n',
  'plugins-custom/office/.dovri-plugin/plugin.json': '{"name":"office","version":"1.0.0"}',
  'mcp.json': JSON.stringify({
    mcpServers: { mail: { command: 'mail-server', env: { PASSWORD: secret } } },
  }),
});

function writeOlderEdition(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    const file = path.join(device.home, '.devizovev', name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, text);
  }
}

async function chooseSource(name: string): Promise<void> {
  await person.page.getByRole('combobox', { name: 'Import from' }).click();
  await person.page.getByRole('option', { name, exact: true }).click();
}

beforeAll(() => person.page.setViewportSize(wide));

it('brings the work of another program along, once', async () => {
  const before = readFileSync(halvo.databaseFile);
  await person.sees('Your earlier work can come along from DevizOvev, Halvo');
  await expectScreen('import-offer');
  await person.button('Choose what to import').click();
  await chooseSource('Halvo');
  await person.sees('503 new tasks · 5 new scheduled tasks');
  await expectScreen('import-choice');
  await person.button('Import').click();
  await person.button('Pause').click();
  await person.sees('Paused');
  await expectScreen('import-progress');
  // It goes on while the user works on something else.
  await person.button('New task').first().click();
  await person.openSettings('Data import');
  await person.button('Resume').click();
  await person.button('New task').first().click();
  // On a busy computer, an import leaves most of the time to others.
  await person.page.getByText('Imported from Halvo').waitFor({ timeout: 240_000 });
  await expectScreen('import-ended');
  await person.button('Show the result').click();
  for (const added of ['503 tasks. Find them in the sidebar.', '5 scheduled tasks', '1 skill']) {
    await person.page.getByText(added, { exact: true }).waitFor();
  }
  await person.page.getByText('These folders are gone').click();
  await person.sees(path.join(device.home, 'gone'));
  await expectScreen('import-result');
  await person.button('Done').click();

  await chooseSource('Halvo');
  await person.sees('508 are here already');
  await person.page.getByText('There is one of this name here').waitFor();
  await person.button('Import').click();
  await person.sees('Choose something to import first.');
  expect(readFileSync(halvo.databaseFile)).toEqual(before);

  await person.openView('Scheduled tasks');
  await person.sees('The original time could not be kept: FREQ=WEEKLY;INTERVAL=2;BYDAY=MO');
  await expectScreen('import-schedules');

  await person.button('Travel budget').first().click();
  await person.sees('How much is left for Q3?');
  await device.control('answers', [{ text: 'Here is more.' }]);
  await person.say('Go on');
  await person.sees('Here is more.');
});

it('brings the plugins and connectors of the older edition in switched off, and shows no secret', async () => {
  await person.openSettings('Data import');
  await chooseSource('DevizOvev');
  await person.page.getByRole('checkbox', { name: 'mail' }).waitFor();
  await expectScreen('import-plugins');
  await person.button('Import').click();
  await person.sees('Imported from DevizOvev');
  await person.sees('4 tasks. Find them in the sidebar.');
  await person.sees('1 plugin, switched off');
  await person.sees('1 connector, switched off');
  const plugins = await device.rpc.plugins.listInstalledUnified.query();
  expect(plugins.find(({ folderName }) => folderName === 'office')).toMatchObject({
    disabled: true,
  });
  const memory = await device.rpc.awareness.listEntries.query();
  expect(memory.map(({ text }) => text)).toContain('The fiscal year begins in April');
  const logs = path.join(device.userData, 'logs');
  const files = readdirSync(logs, { recursive: true, withFileTypes: true });
  for (const file of files.filter((entry) => entry.isFile())) {
    expect(readFileSync(path.join(file.parentPath, file.name), 'utf8')).not.toContain(secret);
  }
});

it('brings the work of another account along, once the user has signed in with it', async () => {
  await device.rpc.auth.logout.mutate();
  await device.signIn('robin');
  await device.control('answers', [{ text: 'It opens in May.' }]);
  await person.startTask('When does the spring fair open?');
  await person.sees('It opens in May.');
  await device.rpc.auth.logout.mutate();
  await device.signIn();

  // The page first looks for the conversation that the other account had open.
  await person.sees('What can I do for you');
  await person.openSettings('Data import');
  const signInPage = await person.openSignInPage('Sign in with another account');
  await person.sees('Sign in on the page that has opened.');
  await signInPage.locator('button[value=robin]').click();
  await person.sees('1 new task');
  await expectScreen('import-account');
  await person.button('Import').click();
  await person.sees('1 task. Find it in the sidebar.');
  await person.button('Done').click();
  await person
    .button(/spring fair/)
    .first()
    .click();
  await person.sees('It opens in May.');
  expect(await device.rpc.auth.status.query()).toMatchObject({ loggedIn: true });
});
