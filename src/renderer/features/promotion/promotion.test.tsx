import { screen, waitFor } from '@testing-library/react';
import { createElement, type ReactNode, useState } from 'react';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { delay } from '#shared/async/abort.ts';
import type { PromotionView } from '#shared/promotion/records.ts';
import { promotionContribution } from './contribution.ts';

const roles = [
  { id: 'office', title: 'Office', cases: [{ id: 'report', title: 'A report' }] },
  { id: 'sales', title: 'Sales', cases: [{ id: 'offer', title: 'An offer' }] },
];
const replay = { status: 'pending', title: 'A report', chatId: 'chat', subChatId: 'sub' } as const;

/** Renders the screen while these flags are set. */
function showScreen(screen: ReactNode, flags: object, procedures: TestProcedures) {
  return renderScreen(screen, {
    'settings.getFeatureFlags': () => flags,
    'operation.desktopPromotion.onChanged': async function* () {},
    ...procedures,
  });
}

/** Renders what the feature adds to the window. */
function show(slot: 'global-dialogs' | 'home-notices', flags: object, procedures: TestProcedures) {
  const screen = createElement(promotionContribution.render![slot]!);
  return showScreen(screen, flags, procedures);
}

beforeEach(() => {
  const views = { chat: () => null, 'new-chat': () => null };
  const unregister = contributionRegistry.register({ id: 'workbench.contrib.test', views });
  mainNavigation.navigate({ type: 'new-chat' });
  return unregister;
});

it('introduces the campaign once after the tour, and opens the chosen example', async () => {
  let endTour = (_isSeen: boolean): void => {};
  const tour = new Promise<boolean>((resolve) => (endTour = resolve));
  const calls: unknown[] = [];
  const { user } = await show(
    'global-dialogs',
    { desktopPromotion: true },
    {
      'settings.isTourSeen': () => tour,
      'operation.desktopPromotion.beginStartupScreen'() {
        calls.push('begin');
        return { state: 'continue', screen: { id: 'welcome', token: 'one' } };
      },
      'operation.desktopPromotion.inspect': () => ({ stage: 'choose', roles }),
      'operation.desktopPromotion.prefetch': ({ roleId }) => void calls.push(roleId),
      'operation.desktopPromotion.choose'(input) {
        calls.push(input);
        return { stage: 'replay', replay };
      },
      'operation.desktopPromotion.settleStartupScreen'(input) {
        calls.push(input);
        return true;
      },
    },
  );
  await delay(50);
  expect(calls).toEqual([]);
  endTour(true);
  await user.click(await screen.findByRole('tab', { name: 'Sales' }));
  await user.click(screen.getByRole('button', { name: 'An offer' }));
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(calls).toEqual([
    'begin',
    'office',
    'sales',
    { roleId: 'sales', caseId: 'offer' },
    { token: 'one', outcome: 'complete' },
  ]);
  expect(mainNavigation.getCurrent()).toMatchObject({ type: 'chat', chatId: 'chat' });
});

/** Removes and renders the introduction again, as an update of the configuration may. */
function Reloading() {
  const [isShown, setIsShown] = useState(true);
  return (
    <>
      <button onClick={() => setIsShown(!isShown)}>Reload</button>
      {isShown && createElement(promotionContribution.render!['global-dialogs']!)}
    </>
  );
}

it('stays closed when the configuration is read again, or the example arrives late', async () => {
  let finishImport = (_view: PromotionView): void => {};
  const { user } = await showScreen(
    <Reloading />,
    { desktopPromotion: true },
    {
      'settings.isTourSeen': () => true,
      'operation.desktopPromotion.beginStartupScreen': () => ({
        state: 'continue',
        screen: { id: 'welcome', token: 'one' },
      }),
      'operation.desktopPromotion.inspect': () => ({ stage: 'choose', roles }),
      'operation.desktopPromotion.prefetch': () => {},
      'operation.desktopPromotion.choose': () =>
        new Promise<PromotionView>((resolve) => (finishImport = resolve)),
      'operation.desktopPromotion.settleStartupScreen': () => true,
    },
  );
  await user.click(await screen.findByRole('button', { name: 'A report' }));
  await screen.findByText('Preparing the example…');
  await user.keyboard('{Escape}');
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  finishImport({ stage: 'replay', replay });
  await user.click(screen.getByRole('button', { name: 'Reload' }));
  await user.click(screen.getByRole('button', { name: 'Reload' }));
  await delay(100);
  expect(screen.queryByRole('dialog')).toBeNull();
  expect(mainNavigation.getCurrent()).toMatchObject({ type: 'new-chat' });
});

it('neither interrupts a user who types nor takes a key that was meant for the message', async () => {
  let begin: (() => void) | undefined;
  const choose = vi.fn<() => PromotionView>();
  const open = async () => {
    begin = undefined;
    const introduction = createElement(promotionContribution.render!['global-dialogs']!);
    const message = createElement('textarea', { 'aria-label': 'Message' });
    const page = await showScreen(
      createElement('div', null, message, introduction),
      { desktopPromotion: true },
      {
        'settings.isTourSeen': () => true,
        async 'operation.desktopPromotion.beginStartupScreen'() {
          await new Promise<void>((resolve) => (begin = resolve));
          return { state: 'continue', screen: { id: 'welcome', token: 'one' } };
        },
        'operation.desktopPromotion.inspect': () => ({ stage: 'choose', roles: [roles[0]!] }),
        'operation.desktopPromotion.prefetch': () => {},
        'operation.desktopPromotion.choose': choose,
      },
    );
    await page.user.click(screen.getByRole('textbox', { name: 'Message' }));
    await waitFor(() => expect(begin).toBeDefined());
    return page;
  };
  const first = await open();
  await first.user.keyboard('Hello');
  begin!();
  await delay(100);
  await first.user.keyboard(' you');
  expect(screen.getByRole('textbox', { name: 'Message' })).toHaveProperty('value', 'Hello you');
  expect(screen.queryByRole('dialog')).toBeNull();
  first.unmount();

  const { user } = await open();
  begin!();
  await screen.findByRole('button', { name: 'A report' });
  await user.keyboard('{Enter}');
  expect(choose).not.toHaveBeenCalled();
  expect(document.activeElement).toBe(screen.getByRole('dialog'));
});

it('does not interrupt a user who is at work when the campaign begins', async () => {
  mainNavigation.navigate({ type: 'chat', chatId: 'chat' });
  const beginStartupScreen = vi.fn<() => { state: 'skip' }>();
  await showScreen(
    <Reloading />,
    { desktopPromotion: true },
    {
      'settings.isTourSeen': () => true,
      'operation.desktopPromotion.beginStartupScreen': beginStartupScreen,
    },
  );
  await delay(100);
  expect(beginStartupScreen).not.toHaveBeenCalled();
});

it('explains why a chosen example does not open, and keeps offering the others', async () => {
  const { user } = await show(
    'home-notices',
    { desktopPromotion: true },
    {
      'operation.desktopPromotion.inspect': () => ({ stage: 'choose', roles }),
      'operation.desktopPromotion.prefetch': () => {},
      'operation.desktopPromotion.choose': () => ({ stage: 'disabled' }),
    },
  );
  await user.click(await screen.findByRole('button', { name: 'Choose an example' }));
  await user.click(await screen.findByRole('button', { name: 'A report' }));
  await screen.findByText(/^This example is no longer available/);
  expect(await screen.findByRole('button', { name: 'A report' })).toBeTruthy();
});

it('shows the next step of the campaign, and claims the reward', async () => {
  let view: PromotionView = { stage: 'claim', waitingFor: 'claim', rewardKind: 'credits' };
  const events: string[] = [];
  const { user } = await show(
    'home-notices',
    { desktopPromotion: true },
    {
      'auth.trackScreenEvent': ({ event_type }) => void events.push(event_type),
      'operation.desktopPromotion.inspect': () => view,
      'operation.desktopPromotion.claim'() {
        view = { stage: 'granted', benefit: { type: 'credits', credits: 100 } };
        return view;
      },
    },
  );
  await user.click(await screen.findByRole('button', { name: 'Claim' }));
  await user.click(await screen.findByRole('button', { name: 'Claim credits' }));
  await screen.findByText('You have received 100 credits.');
  expect(events).toEqual(['credits_reward_exp', 'credits_reward_claim_clk']);
});

it('offers the daily check-in and the invitation link', async () => {
  onTestFinished(() => void vi.unstubAllGlobals());
  let status: 'AVAILABLE' | 'CLAIMED' = 'AVAILABLE';
  let isReachable = false;
  vi.stubGlobal('desktopApi', {
    getCreditsGrowthCardRuntime: async () => ({
      credits: 20,
      dailyCheckIn: { status, rewardCredits: 5, currentStreakDays: status === 'CLAIMED' ? 1 : 0 },
    }),
    getCreditsGrowthCardInviteLink: async () => ({ inviteUrl: 'https://example.com/a' }),
    async claimDailyCheckIn() {
      if (!isReachable) return { dailyCheckIn: { status: 'DISABLED' } };
      status = 'CLAIMED';
      return { dailyCheckIn: { status } };
    },
  });
  const { user } = await show('home-notices', { creditsGrowthCard: true }, {});
  await screen.findByText('20 credits earned by invitations');
  const button = screen.getByRole('button', { name: 'Check in for 5 credits' });
  await user.click(button);
  await screen.findByText(/^We could not check you in/);
  isReachable = true;
  await user.click(button);
  await screen.findByText('Checked in for 1 day');
  expect(screen.queryByRole('button', { name: /Check in/ })).toBeNull();
  expect(screen.getByRole('button', { name: 'Copy invitation link' })).toBeTruthy();
});

it('shows, loads and asks nothing without a campaign', async () => {
  const asked: string[] = [];
  const inspect = () => {
    asked.push('inspect');
    return { stage: 'choose' as const, roles };
  };
  for (const slot of ['global-dialogs', 'home-notices'] as const) {
    const { container } = await show(slot, {}, { 'operation.desktopPromotion.inspect': inspect });
    expect(container.textContent).toBe('');
  }
  expect(asked).toEqual([]);
});
