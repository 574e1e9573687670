import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { writePackage } from '#main/lib/demo-tasks/test/sample-package.ts';
import { meetPerson } from './meet-person.ts';
import { expectScreenOf } from './screen-check.ts';

const campaignId = 'spring';
const marketing = {
  promotion: {
    campaign: { enabled: true, campaignId, startupScreenId: 'welcome' },
    roles: [{ id: 'office', title: 'Office', caseIds: ['report'] }],
    cases: [
      { id: 'report', title: 'Sales report', prompt: 'Write a report', package: 'report.zip' },
    ],
    benefits: {
      credits: { type: 'credits', credits: 100 },
      membership: { type: 'membership', months: 1 },
    },
  },
  creditsCard: {
    card: {
      id: 'card',
      campaignId,
      checkinEnabled: true,
      inviteUrlTemplate: 'https://example.com/join?code={code}',
    },
    checkInCredits: 5,
  },
};

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);

// The services read these when they start, which is after this file has been loaded.
device.writeServiceFiles('.', { 'marketing.json': JSON.stringify(marketing) });
const packages = path.join(device.servicesFolder, 'marketing');
mkdirSync(packages);
await writePackage(path.join(packages, 'report.zip'));

it('leads a new user through an example to the reward', async () => {
  const introduction = person.page.getByRole('dialog', {
    name: 'See what a finished task looks like',
  });
  await introduction.waitFor();
  await expectScreen('promotion-introduction');
  await introduction.getByRole('button', { name: 'Sales report' }).click();
  await person.sees('It is in');
  await person.page.getByRole('button', { name: 'New task' }).first().click();
  await person.button('Link account').click();
  await device.control('account-settings', {
    identity: 'local',
    change: { hasCloudAccount: true },
  });
  await person.button('Claim').click();
  await expectScreen('promotion-reward');
  await person.button('Claim membership').click();
  await person.sees('You have received a membership for 1 month.');
  expect(await person.button('Claim').count()).toBe(0);
});

it('counts the daily check-in', async () => {
  await person.button('Check in for 5 credits').click();
  await person.sees('Checked in for 1 day');
  expect(await person.button('Check in for 5 credits').count()).toBe(0);
});
