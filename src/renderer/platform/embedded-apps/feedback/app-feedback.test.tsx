import { act, screen, waitFor } from '@testing-library/react';
import { expect, onTestFinished, test } from 'vitest';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { AppAlertInput, AppAlertMessage, ViewMessage } from '#shared/apps/alerts.ts';
import type { AppToastMessage } from '#shared/apps/toasts.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { eventually } from '#test/eventually.ts';
import { AppAlert } from './app-alert.tsx';
import { followAppFeedback } from './app-feedback.ts';

async function followView() {
  const answers: unknown[] = [];
  const messages = new Emitter<AppToastMessage | AppAlertMessage>();
  const { session, user } = await renderScreen(<AppAlert />, {
    'appToasts.watch': () => eventStream(messages.on),
    'appToasts.answer': (answer) => void answers.push(answer),
    'appToasts.answerAlert': ({ answer }) => void answers.push(answer),
    'appToasts.closed': ({ toastId }) => void answers.push(toastId),
  });
  const app = { id: 'app', name: 'Follow-ups' };
  const stop = followAppFeedback('route', { rpc: session.rpc, app, isVisible: () => true });
  await eventually(() => messages.hasListeners).toBe(true);
  const sendToast = (message: Pick<AppToastMessage, 'operation' | 'input' | 'requestId'>): void =>
    messages.emit({ ...message, toastId: 'toast' } as AppToastMessage);
  const ask = (requestId: string, input: AppAlertInput): void =>
    act(() =>
      messages.emit({
        requestId,
        routeId: 'route',
        operation: 'ui.alert.show',
        input,
        deadlineAt: Date.now() + 60_000,
      } as AppAlertMessage),
    );
  return { user, answers, stop, sendToast, ask };
}

test('the toasts of a view name their application, and go with the view', async () => {
  const { answers, stop, sendToast } = await followView();
  const input = { type: 'loading', message: 'Saving', description: 'Two items' } as const;
  sendToast({ requestId: 'one', operation: 'ui.toast.show', input });
  await screen.findByText('Follow-ups: Saving');
  const change = { type: 'success', message: 'Saved', description: null } as const;
  sendToast({ requestId: 'two', operation: 'ui.toast.update', input: change });
  await screen.findByText('Follow-ups: Saved');
  expect(screen.queryByText('Two items')).toBeNull();
  expect(answers).toEqual([
    { requestId: 'one', ok: true },
    { requestId: 'two', ok: true },
  ]);
  stop();
  await eventually(() => screen.queryByText('Follow-ups: Saved')).toBeNull();
});

test('the user answers the alerts of a view, unless a dialog of ours comes first', async () => {
  const { user, answers, stop, ask } = await followView();
  ask('one', { message: 'Delete all items?', action: 'Delete' });
  ask('two', { message: 'Nothing was sent' });
  await user.click(await screen.findByRole('button', { name: 'Delete' }));
  await screen.findByRole('alertdialog', { name: 'Follow-ups: Nothing was sent' });
  expect(screen.getAllByRole('button')).toHaveLength(1);
  await user.click(screen.getByRole('button', { name: 'Close' }));
  ask('three', { message: 'Continue?', action: 'Continue' });
  await screen.findByRole('alertdialog', { name: 'Follow-ups: Continue?' });
  act(() => void confirm({ title: 'Sign out?', action: 'Sign out' }));
  await eventually(() => answers).toMatchObject([
    { ok: true, confirmed: true },
    { ok: true, confirmed: false },
    { ok: false, message: 'A host modal interrupted feedback' },
  ]);
  stop();
});

test('a view arranges the conversation beside it only while the user sees the view', async () => {
  const messages = new Emitter<ViewMessage>();
  const { session } = await renderScreen(<AppAlert />, {
    'appToasts.watch': () => eventStream(messages.on),
  });
  const arranged: unknown[] = [];
  let isVisible = false;
  const stop = followAppFeedback('route', {
    rpc: session.rpc,
    app: { id: 'app', name: 'Follow-ups' },
    isVisible: () => isVisible,
    startConversation: () => arranged.push('new'),
    resizeConversation: (width) => arranged.push(width),
  });
  onTestFinished(stop);
  await eventually(() => messages.hasListeners).toBe(true);
  messages.emit({ operation: 'chat.setAgentDockWidth', width: 300 });
  await act(async () => undefined);
  isVisible = true;
  messages.emit({ operation: 'chat.clearActiveSession' });
  messages.emit({ operation: 'chat.setAgentDockWidth', width: 400 });
  await waitFor(() => expect(arranged).toEqual(['new', 400]));
});
