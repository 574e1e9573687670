import { expect, it } from 'vitest';
import { featureOrigins } from '#shared/profile/origins.ts';
import { meetPerson } from './meet-person.ts';
import { expectScreenOf } from './screen-check.ts';

const marketing = {
  promotion: {
    campaign: { enabled: true, campaignId: 'spring' },
    roles: [],
    // The attachment of the task below lies beside the packages of examples.
    cases: [{ id: 'notes', title: 'Notes', prompt: 'Read', package: 'notes.txt' }],
    benefits: {
      credits: { type: 'credits', credits: 100 },
      membership: { type: 'membership', months: 1 },
    },
  },
  referral: { rewardCredits: 20, newcomerCredits: 50, needsShop: true },
  tasks: [
    {
      id: 'mail',
      name: 'Write a mail',
      prompt: 'Write a short mail',
      attachments: [
        { name: 'notes.txt', url: `${featureOrigins.contentNetwork}/marketing/packages/notes.txt` },
      ],
      points: 10,
    },
  ],
  mobileDownload: { campaignId: 'phone' },
  dailyCredits: 5,
};

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);

// The services read it when they start, which is after this file has been loaded.
device.writeServiceFiles('.', { 'marketing.json': JSON.stringify(marketing) });
device.writeServiceFiles('marketing', { 'notes.txt': 'Thank Kim for the cake' });

it('shows the rewards on the page of a new task', async () => {
  await person.button('Get the app').waitFor();
  await person.sees('Authorise your cloud account to get your welcome gift.');
  const credits = person.page.getByText('You have received 5 credits today.');
  await expect.poll(() => credits.count()).toBe(1);
  await expectScreen('rewards');
});

it('leads a guest through the referral programme to the welcome gift', async () => {
  await device.control('account-settings', {
    identity: 'local',
    change: { hasCloudAccount: true },
  });
  await person.button('Authorise').click();
  await person.button('Link shop').click();
  await person.page.getByRole('textbox', { name: /Referral programme.*invitation link/ }).waitFor();
  await expectScreen('referral');
  // The user has closed the application meanwhile.
  await device.quit();
  await device.startApplication(['nuvikwork://referral/shop-result']);
  const claim = person.button('Claim');
  await claim.waitFor();
  // Right after a start, the campaign that allows the gift may not be known yet.
  const isGranted = async () => {
    if (await claim.isVisible()) await claim.click();
    return person.page.getByText('You have received your welcome gift.').isVisible();
  };
  await expect.poll(isGranted, { interval: 500 }).toBe(true);
  expect(await person.button('Claim').count()).toBe(0);
});

it('gives points for a task that a conversation has carried out', async () => {
  await person.openView('Tasks with points');
  await person.sees('10 points');
  await expectScreen('task-center');
  await person.button('Start “Write a mail”').click();
  const message = person.page.getByRole('textbox', { name: 'Message' });
  await expect.poll(() => message.inputValue()).toBe('Write a short mail');
  await person.sees('notes.txt');
  await expectScreen('new-task-with-points');
  await message.press('Enter');
  await person.sees('You have completed the task. Your points are on their way.');
  await person.openView('Tasks with points');
  await person.sees('Done');
});

it('announces a campaign until the user closes it', async () => {
  const announce = (severity: string) => {
    const primaryAction = { label: 'Try it', action: 'switch-model', payload: { model: 'none' } };
    const secondaryAction = { label: 'Later', action: 'dismiss-later' };
    const en = { title: 'A new model', description: 'It writes faster.' };
    const content = { en: { ...en, primaryAction, secondaryAction } };
    const value = { id: severity, severity, content };
    const key = 'component:CampaignBar';
    return device.control('configuration', { namespace: 'operation', key, value });
  };
  await person.button('New task').first().click();
  for (const severity of ['primary', 'warning', 'info']) {
    await announce(severity);
    await person.sees('It writes faster.');
    await expectScreen(`campaign-bar-${severity}`);
    await person.button('Later').click();
    await expect.poll(() => person.page.getByText('It writes faster.').count()).toBe(0);
  }
});
