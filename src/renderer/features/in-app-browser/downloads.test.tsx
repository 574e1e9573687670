import { screen, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { BrowserDownload } from '#shared/in-app-browser/records.ts';
import { useBrowserSession } from './browser-session.ts';
import { Downloads } from './downloads.tsx';

const earlier: BrowserDownload = {
  subChatId: 'chat',
  downloadId: 'earlier',
  tabId: 'tab',
  fileName: 'earlier.csv',
  filePath: '/home/ann/Downloads/earlier.csv',
  receivedBytes: 20,
  totalBytes: 20,
  state: 'completed',
  startedAt: 1,
};

function Page() {
  const browser = useBrowserSession('chat');
  const [isOpen, setIsOpen] = useState(false);
  const download = (): void =>
    browser.receiveDownload({ ...earlier, downloadId: 'small', startedAt: Date.now() });
  return (
    <>
      <button onClick={download}>Download</button>
      <Downloads browser={browser} isOpen={isOpen} onOpenChange={setIsOpen} />
    </>
  );
}

it('a new download opens the list, also if it is complete at once', async () => {
  const { user, queryClient } = await renderScreen(<Page />, {
    'inAppBrowser.listDownloads': () => [earlier],
  });
  await waitFor(() => expect(queryClient.isFetching()).toBe(0));
  expect(screen.queryByText(earlier.fileName)).toBeNull();
  await user.click(screen.getByRole('button', { name: 'Download' }));
  expect(await screen.findAllByText(earlier.fileName)).toHaveLength(2);
});
