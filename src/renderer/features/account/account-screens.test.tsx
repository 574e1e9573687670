import { act, screen, waitFor } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { TokenPlanStatus } from '#shared/account/usage.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import { defaultFeatureFlags } from '#shared/feature-flags.ts';
import { TokenPlanCard } from './token-plan/token-plan-card.tsx';
import { UsageGuardBanner } from './usage/usage-guard-banner.tsx';
import { UsageHistory } from './usage/usage-history.tsx';

const plan: TokenPlanStatus = {
  binding: { bound: false },
  availability: { state: 'not_checked' },
  balance: { state: 'available', total_credits_balance: '12.345' },
};

it('explains a refused link, and hides the balance once access is denied', async () => {
  const reasons = ['TOKEN_PLAN_UNAVAILABLE', 'FORBIDDEN'];
  const { user } = await renderScreen(
    <TokenPlanCard userId="ann" tokenPlanUrl="https://console.test" />,
    {
      'auth.getTokenPlan': () => plan,
      'auth.setTokenPlanBound': () => {
        throw new Error(reasons.shift());
      },
    },
  );
  await screen.findByText('12.35 credits');
  await user.click(screen.getByRole('button', { name: 'Link' }));
  await screen.findByText('Your cloud account has no token plan.');
  await user.click(screen.getByRole('button', { name: 'Link' }));
  await waitFor(() => expect(screen.queryByText('12.35 credits')).toBeNull());
});

it('shows one credit warning, and removes it when warnings are switched off', async () => {
  const notices = new Emitter<{ kind: 'credit' }>();
  const events: string[] = [];
  const { queryClient, session } = await renderScreen(<UsageGuardBanner />, {
    'settings.getFeatureFlags': () => ({ ...defaultFeatureFlags, creditWarningEnabled: true }),
    'settings.onUsageGuardNotice': () => eventStream(notices.on),
    'auth.trackScreenEvent': ({ event_type }) => void events.push(event_type),
  });
  await waitFor(() => expect(notices.hasListeners).toBe(true));
  notices.emit({ kind: 'credit' });
  notices.emit({ kind: 'credit' });
  await waitFor(() => expect(events).toHaveLength(2));
  await screen.findByText('Your credits are running low.');
  const key = session.rpc.settings.getFeatureFlags.queryKey();
  act(() => void queryClient.setQueryData(key, defaultFeatureFlags));
  await waitFor(() => expect(screen.queryByText('Your credits are running low.')).toBeNull());
  expect(events).toEqual(['usage_guard_notice_exp', 'usage_guard_notice_exp']);
});

it('adds each billed item once, and keeps the list when its next page fails', async () => {
  const item = (id: string, amount: string) => ({
    id,
    amount,
    unit: 'tokens' as const,
    created_at: '2027-01-05T10:00:00Z',
    detail: { title: id },
  });
  const pages = [
    { items: [item('Budget', '10'), item('Report', '20')], next_cursor: '2' },
    new CodedError('NETWORK'),
    { items: [item('Report', '20'), item('Letter', '30')], next_cursor: null },
  ];
  const { user } = await renderScreen(<UsageHistory />, {
    'auth.getBillings'() {
      const page = pages.shift()!;
      if (page instanceof Error) throw page;
      return page;
    },
  });
  await user.click(await screen.findByRole('button', { name: 'Show more' }));
  await screen.findByRole('alert');
  expect(screen.getByText('20 tokens')).toBeTruthy();
  await user.click(screen.getByRole('button', { name: 'Try again' }));
  await screen.findByText('30 tokens');
  expect(screen.getByText('20 tokens')).toBeTruthy();
});
