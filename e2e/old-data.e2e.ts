import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, it } from 'vitest';
import { appSettings } from '#main/lib/data/settings/schema.ts';
import { createOldSharedData } from '#main/lib/identity-claims/components/test/old-shared-data.ts';
import { meetPerson } from './meet-person.ts';
import { expectScreenOf, wide } from './screen-check.ts';

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);
const roots = { userData: device.userData, sdkRoot: path.join(device.home, '.zevudazevud') };

// An earlier version has been used on this computer, whose accounts shared their data.
const database = createOldSharedData(roots, {
  fill(old) {
    const layout = { schemaVersion: 2, pinnedByScope: { default: { pinnedTaskIds: ['chat-0'] } } };
    const settings = { awarenessMode: false, sidebarTaskLayout: layout };
    const rows = Object.entries(settings).map(([key, value]) => ({
      key,
      value: JSON.stringify(value),
      updatedAt: new Date(0),
    }));
    old.insert(appSettings).values(rows).run();
  },
});
const skill = path.join(roots.sdkRoot, 'skills/minutes/SKILL.md');
mkdirSync(path.dirname(skill), { recursive: true });
writeFileSync(skill, '---\nname: minutes\ndescription: Writes the minutes\n---\nBe brief.\n');

beforeAll(() => person.page.setViewportSize(wide));

it('copies the work of an earlier version to the accounts that the user chooses', async () => {
  const before = readFileSync(database);
  await person.sees('Your earlier work can come along from an earlier version');
  await person.button('Choose what to import').click();
  await person.sees('The earlier data stays as it is.');
  await expectScreen('old-data');
  await person.button('Copy to my account').click();

  await person.sees('Which account gets your earlier tasks?');
  await person.page.getByRole('radio', { name: 'Personal account' }).click();
  await expectScreen('old-data-account');
  await person.button('Divide the tasks').click();
  await person.page.getByRole('checkbox', { name: '季度复盘 1' }).click();
  await expectScreen('old-data-divide');
  await person.page.getByRole('combobox', { name: 'Give to' }).click();
  await person.page.getByRole('option', { name: 'Harbour Studio' }).click();
  await person.page.getByText('季度复盘 1', { exact: true }).first().waitFor();
  await person.button('Continue').click();
  await person.sees('This will be copied');
  await person.button('Copy').waitFor();
  await expectScreen('old-data-review');
  await person.button('Copy').click();
  await person.sees('Your earlier tasks are here');
  await expectScreen('old-data-done');
  expect(readFileSync(database).equals(before)).toBe(true);
});

it('goes on with the copied tasks, skills and settings', async () => {
  await person.button('季度复盘 0').first().click();
  await person.sees('整理一下 "报告"');
  await device.control('answers', [{ text: 'Here is more.' }]);
  await person.say('Go on');
  await person.sees('Here is more.');
  await person.openView('Skills');
  await person.sees('minutes');
  const { awarenessEnabled } = await device.rpc.awareness.getSettings.query();
  expect(awarenessEnabled).toBe(false);
});
