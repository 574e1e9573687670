import { fireEvent, screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import HostRuntimesSection from './host-runtimes-section.tsx';

it('offers a retry after a failed set-up, and shows its outcome', async () => {
  let phase: 'failed' | 'ready' = 'failed';
  await renderScreen(<HostRuntimesSection />, {
    'sandbox.getHostRuntimeStatus': () => ({ phase, canRetry: phase === 'failed' }),
    'sandbox.retryHostRuntimes': () => ({ phase: (phase = 'ready'), canRetry: false }),
  });
  fireEvent.click(await screen.findByRole('button', { name: 'Try again' }));
  await screen.findByText('Ready for the agent to use.');
  expect(screen.queryByRole('button', { name: 'Try again' })).toBeNull();
});
