import { screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { RunLog } from './run-log.tsx';

it('says in words why runs have failed', async () => {
  const errors = ['SENSITIVE_SUBMISSION_DENIED', 'WORKSPACE_UNAVAILABLE', 'Out of paper'];
  await renderScreen(<RunLog tasks={[]} />, {
    'cron.listRunLogLocalProjects': () => [],
    'cron.listRunLogs': () =>
      errors.map((error, index) => ({
        key: error,
        taskName: 'Report',
        status: 'error',
        runAt: -index,
        durationMs: null,
        chatId: null,
        error,
      })),
  });
  const reasons = (await screen.findAllByTitle(/./)).map(({ title }) => title);
  expect(reasons).toEqual([
    expect.stringContaining('does not allow sending'),
    expect.stringContaining('folder'),
    'Out of paper',
  ]);
});
