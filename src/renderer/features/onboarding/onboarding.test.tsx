import { act, screen, waitFor } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { processFoldingAtom } from '#renderer/platform/workbench/process-folding.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { getDefaultStore, Provider } from 'jotai';
import { resolveOnboardingCopy } from './copy.ts';
import { OnboardingGate } from './onboarding-gate.tsx';
import { OnboardingPages } from './onboarding-pages.tsx';

const button = (name: string) => screen.getByRole('button', { name });

it('leads through the features to the reading set-up, and reports each step', async () => {
  const steps: unknown[] = [];
  const completions: unknown[] = [];
  const { user } = await renderScreen(
    <OnboardingPages
      locale="en"
      initialReadingMode="efficient"
      onSkip={() => expect.unreachable()}
      onStepChange={(...step) => steps.push(step)}
      onComplete={(completion) => completions.push(completion)}
    />,
  );
  expect(button('Back')).toHaveProperty('disabled', true);
  await user.click(button('Next'));
  await user.click(button('Back'));
  for (let page = 0; page < 4; page++) await user.click(button('Next'));
  await user.click(screen.getByRole('radio', { name: 'Every step' }));
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  act(() => button('Get started').click());
  expect(completions).toEqual([]);
  act(() => void vi.advanceTimersByTime(270));
  expect(completions).toEqual([{ readingMode: 'comfortable', lastFeature: 4 }]);
  expect(steps).toEqual([
    [0, 'none'],
    [1, 'next'],
    [0, 'previous'],
    [1, 'next'],
    [2, 'next'],
    [3, 'next'],
    [4, 'next'],
  ]);
});

it('is shown until it is skipped or finished, and never again, also in another browser', async () => {
  onTestFinished(() => localStorage.clear());
  let isSeen = false;
  const isTourSeen = vi.fn<() => boolean>(() => isSeen);
  const open = () =>
    renderScreen(
      <Provider>
        <OnboardingGate />
      </Provider>,
      { 'settings.isTourSeen': isTourSeen, 'settings.rememberTour': () => void (isSeen = true) },
    );
  const first = await open();
  await first.user.click(await screen.findByRole('button', { name: 'Skip' }));
  expect(screen.queryByRole('dialog')).toBeNull();
  await waitFor(() => expect(isSeen).toBe(true));
  first.unmount();
  const second = await open();
  expect(screen.queryByRole('dialog')).toBeNull();
  second.unmount();
  expect(isTourSeen).toHaveBeenCalledOnce();

  localStorage.clear();
  await open();
  await waitFor(() => expect(isTourSeen).toHaveBeenCalledTimes(2));
  expect(screen.queryByRole('dialog')).toBeNull();
  expect(getDefaultStore().get(processFoldingAtom)).toBe('result');
});

it('names the product in its own texts only', () => {
  const named = resolveOnboardingCopy({ locale: 'en', productName: ' Plum $& ' });
  expect(named.features[0]?.title[1]).toBe('Plum $& does the work');
  expect(named.labels.startTitle).toContain('Plum $&');
  expect(resolveOnboardingCopy({ locale: 'en', productName: '  ' }).labels.regionLabel).toBe(
    'Welcome to NuvikWork',
  );
  const features = [{ eyebrow: '', title: ['NuvikWork'], description: '' }];
  const labels = { startTitle: 'NuvikWork' };
  const own = resolveOnboardingCopy({ productName: 'Plum', features, labels });
  expect([own.features, own.labels.startTitle]).toEqual([features, 'NuvikWork']);
});
