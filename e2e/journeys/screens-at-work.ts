/* oxlint-disable vitest/expect-expect -- `expectScreen` holds the assertions */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, describe, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf, narrow, wide } from '../screen-check.ts';

// Visits the cards and dialogs that appear while the agent works. The other screens are in screens.e2e.ts.

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);

const callTool = (name: string, input: object) => ({ toolCalls: [{ name, input }] });
const waitForCard = (name: string | RegExp): Promise<void> =>
  person.page.getByRole('alertdialog', { name }).waitFor();

describe('every card is accessible', () => {
  beforeAll(async () => {
    await person.page.setViewportSize(wide);
  });

  it('approvals, the plan and the steps', async () => {
    const file = path.join(device.home, 'prices.txt');
    writeFileSync(file, 'Tea 2\nCoffee 3\n');
    const todos = [
      { content: 'Raise the price', activeForm: 'Raising the price', status: 'in_progress' },
      { content: 'Sort the list', activeForm: 'Sorting the list', status: 'pending' },
    ];
    await device.control('answers', [
      callTool('TodoWrite', { todos }),
      callTool('Read', { file_path: file }),
      callTool('Write', { file_path: file, content: 'Tea 2\nCoffee 4\n' }),
      callTool('Bash', { command: `sort -o ${file} ${file}`, description: 'Sort the price list' }),
      { text: 'The price is raised.' },
    ]);
    await person.startTask('Raise the price');
    await person.button('Approve').waitFor();
    await expectScreen('approval-read');
    await person.button('Approve').click();
    await waitForCard(/^Replace/);
    await expectScreen('approval-replace');
    await person.button('Approve').click();
    await waitForCard('Run a command on your computer');
    await person.composer.fill('Leave the order as it is');
    await expectScreen('approval-command');
    await person.page.keyboard.press('Enter');
    await person.sees('The price is raised.');
    await person.button('Stop').waitFor({ state: 'hidden' });
    await expectScreen('steps');
    await person.button('Try again').click();
    await waitForCard('Repeat these changes?');
    await expectScreen('repeat-warning');
    await person.button('Cancel').click();
  });

  it('the queue and the sidebar drawer', async () => {
    await device.control('answers', [{ text: Array(10_000).fill('word '), pause: 500 }]);
    await person.startTask('Write at length');
    await person.sees(/word word/);
    await person.say('Then summarise it');
    await person.page.getByRole('listitem').getByText('Then summarise it').waitFor();
    await expectScreen('queue');
    await person.button('Stop').click();

    await person.page.setViewportSize(narrow);
    await person.button('Show or hide the sidebar').click();
    await person.page.getByRole('dialog', { name: 'Sidebar' }).waitFor();
    await expectScreen('drawer', { isPopup: true });
    await person.page.keyboard.press('Escape');
    await person.page.setViewportSize(wide);
  });

  it('full access and the budget', async () => {
    await person.button('New task').click();
    await person.button(/^Permissions/).click();
    await person.page.getByRole('menuitemcheckbox', { name: 'Full access' }).click();
    await person.button('Allow full access').waitFor();
    await expectScreen('full-access-warning');
    await person.button('Allow full access').click();
    const toolCalls = Array.from({ length: 200 }, (_, index) => ({
      name: 'Write',
      input: { file_path: `${index}.txt`, content: '' },
    }));
    await device.control('answers', [{ toolCalls }]);
    await person.say('Create many files');
    await person.button('Stop here').waitFor({ timeout: 150_000 });
    await expectScreen('budget');
    await person.button('Stop here').click();
  });

  it('an account that its organisation has locked', async () => {
    await device.rpc.auth.logout.mutate();
    await device.signIn('local-harbour');
    await person.composer.waitFor();
    const body = { access: 'denied', org_id: 'org-harbour', team_id: 'team-harbour' };
    await device.control('faults', [{ path: '/biz/user/v1/access-status', body, times: 10 }]);
    await device.rpc.auth.refreshLocalIdentityStatus.mutate({ force: true });
    await person.button('Sign out').waitFor();
    await expectScreen('account-problem');
  });
});
