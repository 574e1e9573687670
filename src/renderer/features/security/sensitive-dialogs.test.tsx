import { screen, waitFor } from '@testing-library/react';
import { Activity, useState } from 'react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { PendingSubmission } from '#shared/security/sensitive-checks.ts';
import { SensitiveDialogs } from './sensitive-dialogs.tsx';

it('forgets a question that was settled while it was hidden', async () => {
  const subChatId = 'chat';
  const snapshot: PendingSubmission = {
    token: 't',
    subChatId,
    submissionId: 's',
    origin: 'local',
    source: 'message_send',
    count: 1,
    preview: '',
    canProtect: true,
  };
  let held = [snapshot];
  let subscriptions = 0;
  let toggle = (): void => {};
  function Page() {
    const [isHidden, setIsHidden] = useState(false);
    toggle = () => setIsHidden(!isHidden);
    return (
      <Activity mode={isHidden ? 'hidden' : 'visible'}>
        <SensitiveDialogs />
      </Activity>
    );
  }
  await renderScreen(<Page />, {
    'agent.sensitivePending': async function* () {
      subscriptions += 1;
      for (const check of held) yield { type: 'registered', subChatId, snapshot: check };
    },
  });
  await screen.findByRole('dialog');
  toggle();
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  held = [];
  toggle();
  await waitFor(() => expect(subscriptions).toBe(2));
  expect(screen.queryByRole('dialog')).toBeNull();
});
