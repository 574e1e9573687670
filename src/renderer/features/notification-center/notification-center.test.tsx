import { screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, it, vi } from 'vitest';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { ProjectedMessage } from '#shared/notification-center/inbox.ts';
import NotificationPopups from './notification-popups.tsx';
import NotificationsView from './notifications-view.tsx';

const message: ProjectedMessage = {
  id: 'a',
  category: 'security',
  deliveredAt: Date.now(),
  unsupported: false,
  contents: {
    'zh-cn': { title: '已连接手机' },
    'en-us': {
      title: 'A phone is connected',
      pages: [{ text: 'Was it you?', actions: [{ label: 'Your devices', settingsPage: 'phone' }] }],
    },
  },
};

async function* once() {
  yield undefined;
}

it('announces a message, shows it in the user’s language and marks it as read', async () => {
  const read: string[] = [];
  await renderScreen(
    <>
      <NotificationPopups />
      <NotificationsView />
    </>,
    {
      'notificationCenter.popupList': () => [message],
      'notificationCenter.summary': () => ({ messages: [message], unreadCount: 1 }),
      'notificationCenter.onChanged': once,
      'notificationCenter.onPopupChanged': once,
      'notificationCenter.markRead'({ ids }) {
        read.push(...ids);
      },
    },
  );
  await screen.findByRole('heading', { name: 'A phone is connected' });
  await screen.findByRole('button', { name: 'Show' });
  await waitFor(() => expect(read).toEqual(['a']));
  const navigate = vi.spyOn(mainNavigation, 'navigate');
  await userEvent.click(screen.getByRole('button', { name: 'Your devices' }));
  expect(navigate).toHaveBeenCalledWith({ type: 'settings', page: 'phone' });
});
