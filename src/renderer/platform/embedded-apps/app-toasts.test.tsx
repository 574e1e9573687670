import { screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { AppToastMessage } from '#shared/apps/toasts.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { eventually } from '#test/eventually.ts';
import { showAppToasts } from './app-toasts.ts';

test('the toasts of a view name their application, and go with the view', async () => {
  const answers: unknown[] = [];
  const messages = new Emitter<AppToastMessage>();
  const { session } = await renderScreen(null, {
    'appToasts.watch': () => eventStream(messages.on),
    'appToasts.answer': (answer) => void answers.push(answer),
    'appToasts.closed': () => {},
  });
  const send = (change: Pick<AppToastMessage, 'operation' | 'input' | 'requestId'>): void =>
    messages.emit({ ...change, toastId: 'toast' } as AppToastMessage);
  const stop = showAppToasts('route', { rpc: session.rpc, appName: 'Follow-ups' });
  await eventually(() => messages.hasListeners).toBe(true);

  const input = { type: 'loading', message: 'Saving', description: 'Two items' } as const;
  send({ requestId: 'one', operation: 'ui.toast.show', input });
  await screen.findByText('Follow-ups: Saving');
  const change = { type: 'success', message: 'Saved', description: null } as const;
  send({ requestId: 'two', operation: 'ui.toast.update', input: change });
  await screen.findByText('Follow-ups: Saved');
  expect(screen.queryByText('Two items')).toBeNull();
  expect(answers).toEqual([
    { requestId: 'one', ok: true },
    { requestId: 'two', ok: true },
  ]);
  stop();
  await eventually(() => screen.queryByText('Follow-ups: Saved')).toBeNull();
});
