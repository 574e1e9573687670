import { act, renderHook, waitFor } from '@testing-library/react';
import { createStore, Provider } from 'jotai';
import type { ReactNode } from 'react';
import { expect, it, vi } from 'vitest';
import {
  resolveActiveVadavor,
  type TaskLaunch,
  taskLaunchAtom,
  useInitialRecommendationFill,
} from './task-launch.ts';

it.each([
  ['what the user has chosen', { hasUserSelection: true, selectedId: 'mail' }, 'mail'],
  ['the default if that was switched off', { hasUserSelection: true, selectedId: 'off' }, 'own'],
  ['a package of the user that the page names', { requestedId: 'mine' }, 'mine'],
  ['no other package that the page names', { requestedId: 'mail' }, 'own'],
])('a new task works with %s', (_name, choice, expected) => {
  const entry = (id: string, source = 'builtin', enabled = true) => {
    return { enabled, source, manifest: { id } };
  };
  const registry = [entry('mail'), entry('off', 'builtin', false), entry('mine', 'discovered')];
  expect(resolveActiveVadavor({ registry, defaultId: 'own', ...choice })).toBe(expected);
});

it('fills the composer once, and again only at the request of the user', async () => {
  const store = createStore();
  const wrapper = ({ children }: { children: ReactNode }) => (
    <Provider store={store}>{children}</Provider>
  );
  const launch = (ownerKey: string): TaskLaunch => {
    return { launchId: 'l', initialRecommendation: { ownerKey, prompt: 'Plan a trip' } };
  };
  const fill = vi.fn<() => Promise<boolean>>(async () => false);
  store.set(taskLaunchAtom, launch('ann'));
  const { result, rerender } = renderHook(
    ({ ready }) => useInitialRecommendationFill({ ownerKey: 'ann', ready, fill }),
    { wrapper, initialProps: { ready: false } },
  );
  expect(result.current.pending).toBe(true);
  expect(fill).not.toHaveBeenCalled();
  rerender({ ready: true });
  await waitFor(() => expect(result.current.failed).toBe(true));
  expect(fill).toHaveBeenCalledOnce();
  fill.mockResolvedValue(true);
  act(() => result.current.retry());
  await waitFor(() => expect(store.get(taskLaunchAtom)).toBeUndefined());
  expect(fill).toHaveBeenCalledTimes(2);

  act(() => store.set(taskLaunchAtom, launch('bob')));
  await waitFor(() => expect(store.get(taskLaunchAtom)).toBeUndefined());
  expect(fill).toHaveBeenCalledTimes(2);
});
