import { act, renderHook, screen } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { FeatureAnnouncementDialog } from './feature-announcement-dialog.tsx';
import { useFeatureAnnouncementBlocked } from './use-feature-announcement-blocked.ts';

it('blocks announcements until the switch of this account is known to be off', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const changes = new Emitter<{ disabled: boolean | null }>();
  const answers: (boolean | Error)[] = [new Error('not ready'), false, true];
  const desktop = {
    onFeatureAnnouncementUpdated: changes.on,
    async getFeatureAnnouncementDisabled() {
      const answer = answers.shift()!;
      if (answer instanceof Error) throw answer;
      return answer;
    },
  };
  const { result, rerender } = renderHook(
    ({ account }) => useFeatureAnnouncementBlocked(account, desktop),
    { initialProps: { account: 'ann' } },
  );
  await act(() => vi.advanceTimersByTimeAsync(999));
  expect(result.current).toBe(true);
  await act(() => vi.advanceTimersByTimeAsync(1));
  expect(result.current).toBe(false);
  rerender({ account: 'bob' });
  expect(result.current).toBe(true);
  act(() => changes.emit({ disabled: false }));
  // The answer to the first read is older than the event.
  await act(() => vi.advanceTimersByTimeAsync(0));
  expect(result.current).toBe(false);
});

it('shows an announcement and reports the chosen action', async () => {
  const chosen: string[] = [];
  const { user } = await renderScreen(
    <FeatureAnnouncementDialog
      announcement={{
        title: 'Plans',
        description: 'See them first.',
        buttons: [{ id: 'try', text: 'Try it' }],
      }}
      labels={{
        badge: 'New',
        highlightTitle: 'Plan first',
        imageFallback: 'A plan',
        close: 'Later',
      }}
      onClose={() => chosen.push('close')}
      onButton={(id) => chosen.push(id)}
    />,
  );
  await user.click(screen.getByRole('button', { name: 'Try it' }));
  await user.click(screen.getByRole('button', { name: 'Later' }));
  expect(chosen).toEqual(['try', 'close']);
});
