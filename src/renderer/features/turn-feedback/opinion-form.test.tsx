import { cleanup, screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { OpinionForm } from './opinion-form.tsx';
import { DesktopTurnFeedbackController } from './turn-feedback-controller.ts';

it('keeps the comment when a click beside the form closes it', async () => {
  const view = { attitude: 'dislike' as const, reasonOptionIds: [], comment: '', revision: 1 };
  const controller = new DesktopTurnFeedbackController({
    scene: 'RESULT',
    adapter: {
      read: async () => view,
      readForm: async () => ({
        formId: 'f',
        templateKey: 'turn_comment',
        options: [],
        commentMaxLength: 100,
      }),
      write: async () => ({ isSaved: true, view }),
    },
    createRequestId: () => 'r',
    track: () => {},
    reportFailure: () => {},
    isRefusal: () => false,
  });
  await controller.openForm();
  const open = () =>
    renderScreen(
      <OpinionForm controller={controller} keptAs={{ name: 'opinion' }} onClose={() => {}} />,
    );
  const { user } = await open();
  await user.type(screen.getByRole('textbox'), 'The sums are wrong');
  cleanup();
  await open();
  expect(screen.getByRole('textbox')).toHaveProperty('value', 'The sums are wrong');
});
