import { act, renderHook, waitFor } from '@testing-library/react';
import { createStore, Provider } from 'jotai';
import type { ReactNode } from 'react';
import { expect, it, vi } from 'vitest';
import { createRpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { connectTestProcedures } from '#renderer/test/main-process.ts';
import {
  loadTaskCenterPrompt,
  parseMarketingTaskLaunch,
  resolveActiveVadavor,
  type TaskLaunch,
  taskLaunchAtom,
  useInitialRecommendationFill,
} from './task-launch.ts';

it('reads the task of a promotion, and refuses an incomplete one', () => {
  const given = { marketing_task_id: 'a', marketing_task_name: 'First task' };
  expect(parseMarketingTaskLaunch({ prompt: 'Plan a trip' })).toEqual({
    initialPrompt: 'Plan a trip',
  });
  expect(parseMarketingTaskLaunch({ ...given, marketing_reward_points: '007' })).toEqual({
    initialPrompt: '',
    marketingTask: { id: 'a', name: 'First task', rewardPoints: 7 },
  });
  for (const points of ['12a', '-3', ''])
    expect(() => parseMarketingTaskLaunch({ ...given, marketing_reward_points: points })).toThrow(
      expect.objectContaining({
        code: 'INVALID_PARAMS',
        message: 'Invalid marketing_reward_points',
      }),
    );
  expect(() => parseMarketingTaskLaunch({ marketing_task_id: 'a' })).toThrow(
    'Invalid marketing task',
  );
});

it('fetches the files of a task one after the other, and ends with the first failure', async () => {
  const fetched: string[] = [];
  const { files } = createRpcApi(
    connectTestProcedures({
      'files.cacheRemoteFile': ({ fileName }) => {
        fetched.push(fileName);
        if (fileName === 'b') throw new Error('Not found');
        return { filePath: `/cache/${fileName}`, fileName };
      },
    }).raw,
    '',
  );
  const load = async (names: string[], assertCurrent = () => {}) => {
    const attachments = names.map((name) => ({ name, url: `https://files.example/${name}` }));
    const readPrompt = async () => ({ prompt: 'Compare', attachments });
    return loadTaskCenterPrompt('task', { readPrompt, files, assertCurrent });
  };
  expect(await load([])).toEqual({ prompt: 'Compare' });
  const { loadInitialAttachmentPaths } = await load(['a', 'c']);
  expect(await loadInitialAttachmentPaths!()).toEqual([
    { path: '/cache/a', name: 'a', type: 'file' },
    { path: '/cache/c', name: 'c', type: 'file' },
  ]);
  await expect((await load(['b', 'c'])).loadInitialAttachmentPaths!()).rejects.toThrow('Not found');
  expect(fetched).toEqual(['a', 'c', 'b']);
});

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
