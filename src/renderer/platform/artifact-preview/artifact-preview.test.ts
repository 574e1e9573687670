import { expect, it } from 'vitest';
import { prepareDetailNavigationClose } from './detail-close.ts';
import { readImChatBinding } from './preview-chat-session.ts';
import { isPreviewInteractionPending } from './preview-interactions.tsx';
import { applyWebPreviewAction } from './web-preview-action.ts';

function closeFailingDetail(answers: ('retry' | 'discard' | 'cancel')[]) {
  const events: string[] = [];
  const detail = {
    close: async () => void events.push('closed'),
    discard: async () => void events.push('discarded'),
    prepareNavigationClose: () => Promise.reject(new Error('Not saved')),
  };
  const closing = prepareDetailNavigationClose(detail, {
    isCurrent: () => true,
    confirm: async () => answers.shift()!,
    track: (_event, { action, result }) => events.push(`${action} ${result}`),
  });
  return { closing, events };
}

it('discards a detail that fails to close, but not before the commit', async () => {
  const { closing, events } = closeFailingDetail(['retry', 'discard']);
  const preparation = await closing;
  expect(events.splice(0)).toEqual(['close failed', 'close failed', 'close success']);
  expect(await preparation.commit()).toBe('released');
  expect([preparation.isCommitted(), ...events]).toEqual([true, 'discarded', 'discard success']);
});

it('cancels the navigation if the user says so', async () => {
  const { closing, events } = closeFailingDetail(['cancel']);
  await expect(closing).rejects.toMatchObject({ name: 'AbortError' });
  expect(events).toEqual(['close failed', 'close cancelled']);
});

it.each([
  ['{"channelPlatform":"mail","boundToChatId":"7"}', { channelId: 'mail', bound: true }],
  ['{"boundToChatId":""}', { bound: false }],
  ['[{', { bound: false }],
])('reads the binding %s', (ext, binding) => {
  expect(readImChatBinding({ chat: { chatType: 'im', ext } })).toEqual(binding);
});

it('does not take a pending approval for a budget prompt', () => {
  const entries = [
    { chatId: 'a', subChatId: 'b', interactionKey: 'c', kind: 'permission' } as const,
  ];
  const isPending = (kind: string) =>
    isPreviewInteractionPending('a', 'b', { kind, toolUseId: 'c' }, entries);
  expect([isPending('approval'), isPending('budget')]).toEqual([true, false]);
});

it('opens a page directly only with the continuation of a sign-in hand-over', () => {
  const place = { target: 'page', pageClient: {} };
  const context = { ...place, resourceType: 'page_app', isCurrent: () => true, track: () => {} };
  const pendingOpening = { ...place, kind: 'auto-login', continuation: 'token' };
  expect(applyWebPreviewAction({ attempt: 1 }, true, context)).toEqual({ attempt: 1 });
  const direct = applyWebPreviewAction({ attempt: 1, pendingOpening }, true, context);
  expect(direct.directRequest).toMatchObject({ attempt: 2, continuation: 'token' });
  expect(applyWebPreviewAction(direct, false, context)).toEqual({ attempt: 3 });
});
