import { cleanup, screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { OpinionForm } from './opinion-form.tsx';
import { DesktopTurnFeedbackController } from './turn-feedback-controller.ts';

async function prepare(isLocalOnly = false) {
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
        isLocalOnly,
      }),
      write: async () => ({ isSaved: true, view }),
    },
    createRequestId: () => 'r',
    track: () => {},
    reportFailure: () => {},
    isRefusal: () => false,
  });
  await controller.openForm();
  return () =>
    renderScreen(
      <OpinionForm controller={controller} keptAs={{ name: 'opinion' }} onClose={() => {}} />,
    );
}

it('keeps the comment when a click beside the form closes it', async () => {
  const open = await prepare();
  const { user } = await open();
  await user.type(screen.getByRole('textbox'), 'The sums are wrong');
  cleanup();
  await open();
  expect(screen.getByRole('textbox')).toHaveProperty('value', 'The sums are wrong');
});

it.each([
  ['Save', true, 'Your opinion is only saved on this computer.'],
  ['Send', false, 'Only your opinion is sent, not the conversation or its files.'],
])('says where the opinion goes: %s', async (action, isLocalOnly, text) => {
  const open = await prepare(isLocalOnly);
  await open();
  expect(screen.getByRole('button', { name: action })).toBeTruthy();
  expect(screen.getByText(text)).toBeTruthy();
});
