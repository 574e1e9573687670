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
  await screen.findByText('Out of paper');
  // An earlier test file can have left a frame with a title in the document.
  const titled = screen.getAllByTitle(/./).filter(({ tagName }) => tagName !== 'IFRAME');
  const reasons = titled.map(({ title }) => title);
  expect(reasons).toEqual([
    expect.stringContaining('does not allow sending'),
    expect.stringContaining('folder'),
    'Out of paper',
  ]);
});
