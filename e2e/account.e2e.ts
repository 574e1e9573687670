import path from 'node:path';
import { expect, it } from 'vitest';
import { NOTIFICATION_EVENTS } from '#shared/account/server-notifications.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { meetPerson } from './meet-person.ts';
import { expectScreenOf } from './screen-check.ts';

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);

async function openFromMenu(name: string, role: 'menuitem' | 'menuitemcheckbox' = 'menuitem') {
  await person.button(/^Account:/).click();
  await person.page.getByRole(role, { name }).click();
}

const workAs = (name: string) => person.workAs(name);

async function openSettingsPage(name: string): Promise<void> {
  await openFromMenu('Settings');
  await person.page.getByText(name, { exact: true }).click();
}

it("asks before a switch stops a task, and shows nothing of the other identity's work", async () => {
  await person.openView('Connectors');
  await person.button('Add your own').click();
  await person.page.getByLabel('Name', { exact: true }).fill('Diary');
  const server = path.resolve('src/main/lib/mcp/test/echo-server.mjs');
  await person.page.getByLabel('Command', { exact: true }).fill(`node '${server}'`);
  await person.button('Connect').click();
  await person.sees(/Connected · \d tools/);
  await device.control('answers', [{ text: 'Booked' }, { text: 'Packing', end: 'hang' }]);
  await person.startTask('Holiday');
  await person.sees('Booked');
  await person.say('Go on');
  await person.sees('Packing');
  await openFromMenu('Usage');
  const history = person.page.getByRole('list', { name: 'By task' });
  await history.getByText('Holiday').waitFor();
  await expectScreen('usage');

  await workAs('Harbour Studio');
  await person.sees('1 task or upload is still running');
  await person.button('Cancel').click();
  expect(await device.rpc.agent.getRunningTaskIds.query()).toHaveLength(1);
  await workAs('Harbour Studio');
  await person.button('Stop and switch').click();
  await person.button(/^Account:.*Harbour Studio/).waitFor();
  await openFromMenu('Usage');
  await person.sees('Nothing used yet');
  expect(await person.page.getByText('Holiday').count()).toBe(0);
  await person.openView('Connectors');
  await person.sees('No connectors yet');

  await workAs('Personal');
  await person.page.getByText('Holiday').click();
  await person.sees('Packing');
  expect(await device.rpc.agent.getRunningTaskIds.query()).toEqual([]);
  await openSettingsPage('Account');
  await person.sees('Local');
  await expectScreen('account-profile');
});

it.skipIf(await findConfinementObstacle())(
  'lets a task in the background go on at a switch, and hides it',
  async () => {
    const { cloudTasks } = device.rpc;
    const readTasks = async () => {
      const { scope } = await cloudTasks.cloudCapabilities.query();
      const page = { scope, section: 'recent' as const, offset: 0, limit: 10 };
      const { items } = await cloudTasks.sidebarFeed.query(page);
      return items.map(({ status }) => status);
    };
    await device.control('answers', [
      { text: 'Sorting', end: 'hang' },
      { text: 'Counting', end: 'hang' },
    ]);
    const { scope } = await cloudTasks.cloudCapabilities.query();
    const draft = { draftId: 'd', draftRevision: 0, text: 'Sort the photos' };
    const nothing = { attachmentIds: [], connectorIds: [], skillIds: [] };
    await cloudTasks.createTask.mutate({ scope, attemptId: 'a', ...draft, ...nothing });
    await expect.poll(readTasks).toEqual(['running']);
    const openTask = async () => {
      await person.page.getByRole('button', { name: /^Sort the photos/ }).click();
      await person.sees('Sorting');
    };
    await openTask();
    await person.startTask('Count the guests');
    await person.sees('Counting');
    await openTask();

    await workAs('Harbour Studio');
    await person.sees('1 task or upload is still running');
    await person.button('Stop and switch').click();
    await person.button(/^Account:.*Harbour Studio/).waitFor();
    expect(await readTasks()).toEqual([]);
    await workAs('Personal');
    await expect.poll(readTasks).toEqual(['running']);
  },
);

it('leaves the open task at a switch, and waits until the device is approved', async () => {
  const identity = 'local-harbour';
  await device.control('account-settings', { identity, change: { trustedDevices: 'approved' } });
  await person.page.getByText('Holiday').click();
  await person.sees('Packing');
  await workAs('Harbour Studio');
  await person.button('Ask for approval').click();
  await person.sees('Your request is waiting');
  await person.page.keyboard.press('Escape');
  await expectScreen('device-approval');
  expect(await person.page.getByRole('alertdialog').count()).toBe(1);
  await device.control('review-devices', { identity, status: 'approved' });
  await person.page.getByRole('alertdialog').waitFor({ state: 'hidden' });
  await person.sees('What can I do for you');
  expect(await person.page.title()).not.toContain('Holiday');
});

it('signs out once, with one notice, when the deletion of the user is pushed twice', async () => {
  const push = { userId: 'user-local', event: { event_type: NOTIFICATION_EVENTS.userDeleted } };
  await Promise.all([device.control('notifications', push), device.control('notifications', push)]);
  await person.sees('Your account has been deleted.');
  await expectScreen('forced-sign-out');
  await person.button('OK').click();
  await person.button('Sign in').waitFor();
  const revocations = () => device.control('requests', { path: '/auth/oauth/revoke' });
  await expect.poll(revocations).toHaveLength(1);

  await device.signIn();
  await person.button(/^Account:/).waitFor();
  expect(await person.page.getByRole('dialog').count()).toBe(0);
  expect(await revocations()).toHaveLength(1);
});
