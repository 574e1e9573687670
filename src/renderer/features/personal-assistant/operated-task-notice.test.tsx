import { screen, waitFor } from '@testing-library/react';
import { expect, test } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import OperatedTaskNotice from './operated-task-notice.tsx';

test('the user takes a task back from the assistant', async () => {
  let takeBack = (): void => {};
  const takenBack = new Promise<void>((resolve) => (takeBack = resolve));
  const { user } = await renderScreen(<OperatedTaskNotice subChatId="sub-chat" />, {
    'operationControl.watch': async function* () {
      yield true;
      await takenBack;
      yield false;
    },
    'operationControl.takeBack': () => takeBack(),
  });
  await user.click(await screen.findByRole('button', { name: 'Take back' }));
  await takenBack;
  await waitFor(() => expect(screen.queryByRole('button')).toBeNull());
});
