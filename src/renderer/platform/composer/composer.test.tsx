import { act, fireEvent, screen, waitFor } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import * as z from 'zod';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { KeptText } from '#shared/chats/kept-texts.ts';
import { CodedError } from '#shared/errors.ts';
import { openPrivateStorage, readPrivate, writePrivate } from '../storage/private-storage.ts';
import { Composer } from './composer.tsx';
import { attachToOpenComposer } from './incoming-files.ts';
import type { OutgoingMessage } from './message-parts.ts';
import { readSuggestionRequest } from './suggestions.ts';

let lastConversation = 0;

const readStoredDraft = () =>
  JSON.stringify(readPrivate(`draft:c${lastConversation}`, z.unknown()));

const paths = ['docs/report.md', 'notes [old].txt', '2025/plan.md', '2026/plan.md'];

async function openComposer(
  onSend: (message: OutgoingMessage) => Promise<void> = async () => {},
  search: TestProcedures['files.search'] = ({ query }) => ({
    items: paths.filter((path) => path.includes(query)).map((path) => ({ path, type: 'file' })),
  }),
) {
  const send = vi.fn<typeof onSend>(onSend);
  const upload = vi.fn<(file: { name: string }) => Promise<{ path: string }>>(async ({ name }) => ({
    path: `/uploads/${name}`,
  }));
  lastConversation += 1;
  const page = await renderScreen(
    <Composer
      conversation={`c${lastConversation}`}
      placeholder=""
      directory="/work"
      onSend={send}
      onUpload={upload}
    />,
    {
      'skills.list': () => [
        { name: 'pdf', description: 'Reads PDF', disabled: false, userInvocable: true },
      ],
      'files.search': search,
    },
  );
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  return { ...page, box, send, upload };
}

it('sends with Enter, breaks lines with Shift+Enter, and ignores Enter during IME composition', async () => {
  const { user, box, send } = await openComposer();
  await user.type(box, 'One{Shift>}{Enter}{/Shift}two');
  fireEvent.keyDown(box, { key: 'Enter', isComposing: true });
  fireEvent.keyDown(box, { key: 'Enter', keyCode: 229 });
  expect(send).not.toHaveBeenCalled();
  await user.keyboard('{Enter}');
  expect(send.mock.calls[0]?.[0]).toMatchObject({ prompt: 'One\ntwo', mode: 'agent' });
  await waitFor(() => expect(box.value).toBe(''));
});

function showStartScreen(text: string, sent: string[] = []): HTMLTextAreaElement {
  const start = document.body.appendChild(document.createElement('div'));
  start.id = 'start-screen';
  const early = start.appendChild(document.createElement('textarea'));
  early.value = text;
  early.dataset.sent = JSON.stringify(sent);
  return early;
}

it('takes over what was typed while the page was loading', async () => {
  showStartScreen('Three', ['One', 'Two']);
  const first = await openComposer();
  await waitFor(() => expect(first.send).toHaveBeenCalledTimes(2));
  expect(first.send.mock.calls.map(([{ prompt }]) => prompt)).toEqual(['One', 'Two']);
  expect(first.box.value).toBe('Three');
  expect(document.querySelector('#start-screen')).toBeNull();
  first.unmount();

  // The user has not seen the earlier draft when they pressed Enter.
  writePrivate(`draft:c${lastConversation + 1}`, {
    text: 'Earlier',
    mentions: [],
    attachments: [],
  });
  showStartScreen('', ['New']);
  const second = await openComposer();
  await waitFor(() => expect(second.box.value).toBe('Earlier\n\nNew'));
  expect(second.send).not.toHaveBeenCalled();
  second.unmount();

  const early = showStartScreen('ni');
  early.dataset.isComposing = '';
  early.focus();
  const third = await openComposer();
  expect(document.activeElement).toBe(early);
  early.value = '你';
  fireEvent.compositionEnd(early);
  await waitFor(() => expect(third.box.value).toBe('你'));
  expect(document.activeElement).toBe(third.box);
});

it('restores a rejected message and keeps the text typed during delivery', async () => {
  let settle = (_error?: Error): void => {};
  const { user, box, send } = await openComposer(
    () =>
      new Promise((resolve, reject) => {
        settle = (error) => (error ? reject(error) : resolve());
      }),
  );
  await user.type(box, 'Hello{Enter}');
  settle(new CodedError('IDENTITY_AUTHORIZATION_PAUSED'));
  await screen.findByText(/Renewing your session/);
  expect(box.value).toBe('Hello');

  await user.type(box, '{Enter}');
  const ids = send.mock.calls.map(([{ userMessageId }]) => userMessageId);
  expect(new Set(ids).size).toBe(2);
  // The id is stored with the text, so that sending again after a reload does not duplicate the message.
  expect(readStoredDraft()).toContain(ids[1]);
  await user.type(box, 'And');
  settle();
  await waitFor(() => expect(readStoredDraft()).not.toContain(ids[1]));
  expect(box.value).toBe('And');

  await user.type(box, ' then{Enter}Bye{Enter}');
  expect(send).toHaveBeenCalledTimes(3);
  settle(new CodedError('IDENTITY_AUTHORIZATION_PAUSED'));
  // The message that was waiting behind the failed one is restored too.
  await waitFor(() => expect(box.value).toBe('And then\n\nBye'));
  expect(send).toHaveBeenCalledTimes(3);

  await user.type(box, '{Enter}One{Enter}Two{Enter}Three');
  for (const prompt of ['And then\n\nBye', 'One', 'Two']) {
    await waitFor(() => expect(send.mock.lastCall?.[0].prompt).toBe(prompt));
    settle();
  }
  expect(box.value).toBe('Three');
});

it('keeps the id of a message that may have arrived', async () => {
  const errors = [new Error('RPC_CHANNEL_CLOSED')];
  const { user, box, send } = await openComposer(async () => {
    const error = errors.shift();
    if (error) throw error;
  });
  await user.type(box, 'Hello{Enter}');
  await waitFor(() => expect(box.value).toBe('Hello'));
  await user.type(box, '{Enter}');
  const [first, again] = send.mock.calls.map(([{ userMessageId }]) => userMessageId);
  expect(again).toBe(first);
});

it.each([
  ['See @rep', 'rep'],
  ['总结@报告', '报告'],
  ['参考：@', ''],
  ['ann@example.com', undefined],
  ['https://a.example/@ann', undefined],
])('reads %j as a search for %j', (before, query) => {
  expect(readSuggestionRequest(before)?.query).toBe(query);
});

it('mentions files and skills with the keyboard', async () => {
  const { user, box, send } = await openComposer();
  await user.type(box, 'Read @rep');
  await screen.findByRole('option', { name: /report.md/ });
  await user.keyboard('{Enter}');
  await waitFor(() => expect(box.value).toBe('Read @report.md '));
  await user.type(box, 'with @pd');
  await screen.findByRole('option', { name: /pdf/ });
  await user.keyboard('{Tab}');
  await user.type(box, 'and @old');
  await screen.findByRole('option', { name: /notes/ });
  await user.keyboard('{Enter}');
  await waitFor(() => expect(box.value).toMatch(/txt $/));
  await user.keyboard('{Enter}');
  expect(send.mock.calls[0]?.[0].userMessageParts).toEqual([
    expect.objectContaining({ text: 'Read ', literal: true }),
    { type: 'text', text: '@[file:local:docs/report.md]', editorBody: 'continue' },
    expect.objectContaining({ text: ' with ', literal: true }),
    { type: 'text', text: '@[skill:pdf]', editorBody: 'continue' },
    expect.objectContaining({ text: ' and ', literal: true }),
    // The bracket in its name would end a token.
    { type: 'text', text: '"notes [old].txt"', editorBody: 'continue' },
  ]);
});

it('mentions no file that only an earlier search has found', async () => {
  const searches: { query: string; finish: () => void }[] = [];
  const { user, box, send } = await openComposer(undefined, ({ query }) => {
    const found = ['budget-2025.xlsx', 'budget-2026.xlsx'].filter((path) => path.includes(query));
    const items = found.map((path) => ({ path, type: 'file' as const }));
    if (!/\d$/.test(query)) return { items };
    return new Promise((resolve) => {
      searches.push({ query, finish: () => resolve({ items }) });
    });
  });
  await user.type(box, 'Delete @budget');
  await screen.findByRole('option', { name: /budget-2025/ });
  await user.type(box, '-2026{Enter}');
  expect(box.value).toBe('Delete @budget-2026');
  searches.forEach(({ finish }) => finish());
  await waitFor(() => expect(box.value).toBe('Delete @budget-2026.xlsx '));
  await user.type(box, 'or @budget-7{Enter}');
  expect(send).not.toHaveBeenCalled();
  searches.forEach(({ finish }) => finish());
  // Nothing is found, so Enter sends the message as it always does.
  await waitFor(() => expect(send).toHaveBeenCalledOnce());
});

it('keeps the mention if the user types on while files are still searched', async () => {
  const search = () => new Promise<never>(() => {});
  const { user, box, send } = await openComposer(undefined, search);
  await user.type(box, '@pdf');
  await screen.findByRole('option', { name: /pdf/ });
  await user.keyboard('{Enter}Read it{Enter}');
  expect(send.mock.calls[0]?.[0].userMessageParts).toMatchObject([
    { text: '@[skill:pdf]' },
    { text: ' Read it' },
  ]);
});

it('knows a mention again that was cut and pasted', async () => {
  const { user, box, send } = await openComposer();
  await user.type(box, 'Read @rep');
  await screen.findByRole('option', { name: /report.md/ });
  await user.keyboard('{Enter}');
  await waitFor(() => expect(box.value).toBe('Read @report.md '));
  const text = box.value;
  await user.clear(box);
  fireEvent.input(box, { target: { value: text } });
  await user.type(box, '{Enter}');
  expect(send.mock.calls[0]?.[0].userMessageParts).toContainEqual(
    expect.objectContaining({ text: '@[file:local:docs/report.md]' }),
  );
});

it('continues in the message box when the focus is lost', async () => {
  const { user, box } = await openComposer();
  await user.type(box, 'Read this');
  fireEvent.paste(box, { clipboardData: { files: [], getData: () => 'line\n'.repeat(100) } });
  await user.click(await screen.findByRole('button', { name: /^Remove/ }));
  await user.keyboard(' later');
  expect(box.value).toBe('Read this later');
  box.blur();
  await user.keyboard('!');
  expect(box.value).toBe('Read this later!');
});

it('follows another window that shows the same task', async () => {
  const changes = new Emitter<KeptText[]>();
  const { session } = await renderScreen(
    <Composer
      conversation="shared"
      placeholder=""
      onSend={async () => {}}
      onUpload={vi.fn<never>()}
    />,
    {
      'drafts.followTexts': async function* () {
        yield [];
        yield* eventStream(changes.on);
      },
    },
  );
  onTestFinished(await openPrivateStorage(session));
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  const written = { text: 'Dear Ada', mentions: [], attachments: [] };
  const sent = { ...written, userMessageId: 'sent', mode: 'agent' };
  act(() =>
    changes.emit([
      { name: 'draft:shared', value: JSON.stringify({ ...written, outgoing: [sent] }) },
    ]),
  );
  // The other window delivers its message itself.
  await waitFor(() => expect(box.value).toBe('Dear Ada'));
});

it('keeps two files of the same name apart', async () => {
  const { user, box, send } = await openComposer();
  for (const year of ['2025', '2026']) {
    await user.type(box, `@${year}`);
    await screen.findByRole('option', { name: /plan.md/ });
    await user.keyboard('{Enter}');
    await waitFor(() => expect(box.value).toMatch(/ $/));
  }
  expect(box.value).toBe('@plan.md @2026/plan.md ');
  await user.keyboard('{Enter}');
  const texts = send.mock.calls[0]?.[0].userMessageParts.flatMap((part) =>
    part.type === 'text' ? part.text : [],
  );
  expect(texts).toEqual(['@[file:local:2025/plan.md]', ' ', '@[file:local:2026/plan.md]']);
});

it('attaches pasted images and long texts', async () => {
  const { user, box, send, upload } = await openComposer();
  const image = new File(['x'], 'image.png', { type: 'image/png' });
  const clipboard = (files: File[], text: string) => ({
    clipboardData: { files, getData: () => text },
  });
  fireEvent.paste(box, clipboard([image], ''));
  fireEvent.paste(box, clipboard([], 'line\n'.repeat(100)));
  await screen.findByText('image.png');
  await screen.findByText('Pasted text');
  await user.type(box, 'Look{Enter}');
  expect(upload).toHaveBeenCalledOnce();
  expect(send.mock.calls[0]?.[0].userMessageParts.map(({ type }) => type).toSorted()).toEqual([
    'data-image',
    'pasted-text-content',
    'text',
  ]);
});

it('deletes the upload of a removed picture, unless it may be part of a message', async () => {
  const removeUpload = vi.fn<(upload: { path: string }) => void>();
  let failToSend = (_error: Error): void => {};
  const { user } = await renderScreen(
    <Composer
      conversation="pictures"
      placeholder=""
      onSend={() => new Promise((_resolve, reject) => (failToSend = reject))}
      onUpload={async ({ name }) => ({ path: `/uploads/${name}`, subChatId: 's' })}
    />,
    { 'chats.removeUpload': removeUpload },
  );
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  const paste = (name: string) => {
    const files = [new File(['x'], name, { type: 'image/png' })];
    fireEvent.paste(box, { clipboardData: { files, getData: () => '' } });
    return screen.findByRole('button', { name: `Remove ${name}` });
  };
  await user.click(await paste('wrong.png'));
  await waitFor(() =>
    expect(removeUpload.mock.calls[0]?.[0]).toEqual({ subChatId: 's', path: '/uploads/wrong.png' }),
  );
  await paste('sent.png');
  await user.type(box, '{Enter}');
  expect(screen.queryByText('sent.png')).toBeNull();
  failToSend(new Error('The connection was lost'));
  await user.click(await screen.findByRole('button', { name: 'Remove sent.png' }));
  await user.click(await paste('last.png'));
  await waitFor(() => expect(removeUpload).toHaveBeenCalledTimes(2));
  expect(removeUpload.mock.calls.map(([{ path }]) => path)).not.toContain('/uploads/sent.png');
});

it('attaches files that were copied in a file manager, but not the picture of copied cells', async () => {
  const { box } = await openComposer();
  const paste = (name: string, text: string) =>
    fireEvent.paste(box, {
      clipboardData: { files: [new File(['x'], name)], getData: () => text },
    });
  expect(paste('image.png', 'Name\tSum')).toBe(true);
  expect(paste('Offer.pdf', 'Offer.pdf')).toBe(false);
  expect(paste('Plan.pdf', '/home/ann/Plan.pdf\n')).toBe(false);
  await screen.findByText('Offer.pdf');
  await screen.findByText('Plan.pdf');
  expect(screen.queryByText('image.png')).toBeNull();
});

it('sends nothing while one of its files cannot be attached', async () => {
  const { user, box, send, upload } = await openComposer();
  let fail = (): void => {};
  upload.mockImplementationOnce(
    () =>
      new Promise((_resolve, reject) => {
        fail = () => reject(new CodedError('DISK_FULL'));
      }),
  );
  const image = new File(['x'], 'image.png', { type: 'image/png' });
  const clipboardData = { files: [image], getData: () => '' };
  await user.type(box, 'What is this?');
  fireEvent.paste(box, { clipboardData });
  await waitFor(() => expect(upload).toHaveBeenCalledOnce());
  await user.keyboard('{Enter}');
  fail();
  await screen.findByText(/disk/i);
  expect(send).not.toHaveBeenCalled();
  fireEvent.paste(box, { clipboardData });
  await user.keyboard('{Enter}');
  await waitFor(() => expect(send).toHaveBeenCalledOnce());
  expect(send.mock.calls[0]?.[0].userMessageParts).toHaveLength(2);
});

it('says that a conversation takes no files, and leaves a screenshot to another one', async () => {
  await renderScreen(<Composer conversation="elsewhere" placeholder="" onSend={async () => {}} />);
  const files = [new File(['x'], 'shot.png', { type: 'image/png' })];
  expect(attachToOpenComposer(files)).toBe(false);
  fireEvent.paste(screen.getByRole('textbox'), { clipboardData: { files, getData: () => '' } });
  await screen.findByText('Files can’t be added to this conversation.');
});
