import { screen, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { PairingNotices } from './pairing-notices.ts';

it('tells of those who ask after the start, and not of those who already waited', async () => {
  const ask = (name: string) => ({ channelId: 'slack', conversationName: name, requestId: name });
  const waiting = [ask('Ann')];
  const listPendingRequests = vi.fn<() => typeof waiting>(() => waiting);
  const { queryClient } = await renderScreen(<PairingNotices />, {
    'chats.hasPendingPairings': () => true,
    'channelPairing.listPendingRequests': listPendingRequests,
  });
  await waitFor(() => expect(listPendingRequests).toHaveBeenCalledOnce());
  await waitFor(() => expect(queryClient.isFetching()).toBe(0));
  waiting.push(ask('Bob'));
  await queryClient.invalidateQueries();
  await screen.findByText('Bob would like to write to your agent');
  expect(screen.queryByText(/^Ann/)).toBeNull();
});
