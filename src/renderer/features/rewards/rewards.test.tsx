import { screen, waitFor } from '@testing-library/react';
import { createElement, type ComponentType, useState } from 'react';
import { expect, it, vi } from 'vitest';
import { registerDefaultContributions } from '#renderer/features/default-contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen, signedInAccount } from '#renderer/test/render-page.tsx';
import { CodedError } from '#shared/errors.ts';
import type { NewcomerBenefit } from '#shared/rewards/records.ts';
import { testIdentityScope } from '#test/identity.ts';
import { rewardsContribution } from './contribution.ts';

const { render, views } = rewardsContribution;

function show(component: unknown, flags: object, procedures: TestProcedures = {}, props = {}) {
  return renderScreen(createElement(component as ComponentType, props), {
    'settings.getFeatureFlags': () => flags,
    ...procedures,
  });
}

it('leads a guest to the welcome gift', async () => {
  let benefit: NewcomerBenefit = { status: 'cloud_account_required', credits: 50 };
  const requests: unknown[] = [];
  const { user } = await show(
    render!['home-notices'],
    { referralEntryEnabled: true },
    {
      'rewards.getNewcomerBenefit': () => benefit,
      'rewards.authorizeCloudAccount': () => void (benefit = { status: 'available', credits: 50 }),
      'rewards.claimNewcomerBenefit'(input) {
        requests.push(input);
        benefit = { status: 'granted', credits: 50 };
        // The answer gets lost.
        throw new CodedError('REWARD_REQUEST_FAILED');
      },
    },
  );
  await user.click(await screen.findByRole('button', { name: 'Authorise' }));
  await screen.findByText('You were invited, and 50 credits are ready for you.');
  await user.click(screen.getByRole('button', { name: 'Claim' }));
  await screen.findByText('You have received your welcome gift.');
  await user.click(screen.getByRole('button', { name: 'Close' }));
  expect(screen.queryByRole('group')).toBeNull();
  expect(requests).toEqual([{ ecommerce: false }]);
});

it('shows the credits of the day and the reward for the phone until they are closed', async () => {
  const Rewards = render!['home-notices'] as ComponentType;
  function Pages() {
    const [isHome, setIsHome] = useState(true);
    return (
      <>
        <button onClick={() => setIsHome(!isHome)}>Switch page</button>
        {isHome && <Rewards />}
        {isHome && 'All rewards'}
      </>
    );
  }
  const { user } = await show(
    Pages,
    { dailyCredits: true, mobileDownloadCampaign: 'phone' },
    {
      'rewards.claimDailyCredits': () => ({ status: 'granted', credits: 5 }),
      'rewards.hasMobileDownloadReward': () => true,
    },
  );
  await screen.findByText('You have received 5 credits today.');
  await screen.findByRole('button', { name: 'Get the app' });
  for (const button of screen.getAllByRole('button', { name: 'Close' })) await user.click(button);
  await waitFor(() => expect(screen.queryByRole('group')).toBeNull());
  // The user leaves the page and returns.
  await user.click(screen.getByRole('button', { name: 'Switch page' }));
  await user.click(screen.getByRole('button', { name: 'Switch page' }));
  await screen.findByText('All rewards');
  expect(screen.queryByRole('group')).toBeNull();
});

it('continues the request of a linked shop only for the account that began it', async () => {
  const requests: unknown[] = [];
  const procedures: TestProcedures = {
    'rewards.getNewcomerBenefit'(input) {
      requests.push(input);
      return { status: 'shop_required', requestId: 'shop-ann' };
    },
    'rewards.startShopBinding': () => {},
  };
  const flags = { referralEntryEnabled: true };
  const { user, unmount } = await show(render!['home-notices'], flags, procedures);
  await user.click(await screen.findByRole('button', { name: 'Link shop' }));
  await waitFor(() => expect(requests.at(-1)).toEqual({ ecommerce: false, requestId: 'shop-ann' }));
  unmount();
  requests.length = 0;
  const localIdentity = {
    state: 'active' as const,
    scope: testIdentityScope('bob'),
    validUntil: null,
  };
  await show(render!['home-notices'], flags, {
    ...procedures,
    'auth.status': () => ({ ...signedInAccount, userId: 'bob', localIdentity }),
  });
  await screen.findByRole('button', { name: 'Link shop' });
  expect(requests).toEqual([{ ecommerce: false }]);
});

it('puts a task into the message box, and says that it counts', async () => {
  registerDefaultContributions();
  const task = { id: 'slides', name: 'Make slides', rewardPoints: 10, isCompleted: false };
  const done = { id: 'mail', name: 'Write a mail', isCompleted: true };
  const flags = { taskCenterEntryEnabled: true };
  const procedures: TestProcedures = {
    'rewards.listTasks': () => [task, done],
    'rewards.getTaskPrompt': () => ({
      prompt: 'Make three slides',
      attachments: [{ url: 'https://files.example/a.pdf', name: 'a.pdf' }],
    }),
    'files.cacheRemoteFile': ({ fileName }) => ({ filePath: `/cache/${fileName}`, fileName }),
  };
  mainNavigation.navigate({ type: 'task-center' });
  const tasks = createElement(views!['task-center'] as ComponentType);
  const menu = createElement(render!['new-task-menus'] as ComponentType);
  const { user } = await renderScreen(createElement('div', {}, tasks, menu), {
    'settings.getFeatureFlags': () => flags,
    ...procedures,
  });
  await screen.findByText('10 points');
  expect(screen.getAllByRole('button', { name: /^Start/ })).toHaveLength(1);
  await user.click(screen.getByRole('button', { name: 'Start “Make slides”' }));
  await user.click(await screen.findByRole('button', { name: /Task with points/ }));
  expect(mainNavigation.getCurrent()).toEqual({ type: 'new-chat' });
  await user.click(await screen.findByRole('menuitem', { name: 'Start without it' }));
  await waitFor(() =>
    expect(screen.queryByRole('button', { name: /Task with points/ })).toBeNull(),
  );
});

it('shows, loads and asks nothing without a configuration', async () => {
  const asked = vi.fn<() => never>();
  for (const component of Object.values(render!)) {
    const { container } = await show(
      component,
      {},
      { 'rewards.getNewcomerBenefit': asked, 'rewards.claimDailyCredits': asked },
      { subChatId: 'sub' },
    );
    expect(container.textContent).toBe('');
  }
  expect(asked).not.toHaveBeenCalled();
});
