import { expect, it } from 'vitest';
import { createRpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { connectTestProcedures } from '#renderer/test/main-process.ts';
import { loadTaskCenterPrompt, parseMarketingTaskLaunch } from './task-launch.ts';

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
