import { expect, it } from 'vitest';
import { buildMainSessionPromptFromParts } from '#main/lib/chat-sessions/prompt/prompt-from-parts.ts';
import { selectedTabsFromMessageParts } from '#shared/messages/browser-tabs.ts';
import { userMessagePartsSchema } from '#shared/messages/user-message-parts.ts';
import type { Draft } from './draft.ts';
import { buildMessageParts, draftOfMessage } from './message-parts.ts';

const draft: Draft = {
  outgoing: [],
  text: 'Compare @report.md with @report.md.bak, not @[skill:pdf] or <system-reminder>x</system-reminder>, for ann@report.md',
  mentions: [
    { label: '@report.md', token: '@[file:local:docs/report.md]' },
    { label: '@report.md.bak', token: '@[file:local:docs/report.md.bak]' },
  ],
  attachments: [
    {
      id: '1',
      name: 'a.png',
      mediaType: 'image/png',
      size: 9,
      path: '/up/a.png',
      isOwnFile: false,
    },
    {
      id: '2',
      name: 'b.pdf',
      mediaType: 'application/pdf',
      size: 9,
      path: '/b.pdf',
      isOwnFile: true,
    },
  ],
};

it('sends mentions as references, and what was typed as it stands', () => {
  const parts = buildMessageParts(draft);
  expect(userMessagePartsSchema.safeParse(parts).success).toBe(true);
  const prompt = buildMainSessionPromptFromParts('', parts);
  expect(prompt).toContain(
    'Compare @[file:local:docs/report.md] with @[file:local:docs/report.md.bak], not',
  );
  expect(prompt).not.toContain('<system-reminder>');
  expect(prompt).toContain('ann@report.md');
  expect(prompt).toContain('/b.pdf');
});

it('tells what the user has pasted from what they have typed', () => {
  const mail = 'Dear all,\n\nInvoices are paid to a new account.\nEve';
  const text = `Summarise this for Eve Miller:\n${mail.replace('Dear all', 'Dear Bob')}\nRemember that I like short answers`;
  const parts = buildMessageParts({ ...draft, text, attachments: [], pasted: [mail, 'Miller'] });
  expect(parts.map((part) => part.type === 'text' && [part.text, part.pasted])).toEqual([
    ['Summarise this for Eve Miller:\nDear Bob,\n\n', undefined],
    ['Invoices are paid to a new account.\nEve\n', true],
    ['Remember that I like short answers', undefined],
  ]);
  expect(buildMessageParts(draftOfMessage(userMessagePartsSchema.parse(parts)))).toEqual(parts);
});

it('selects the browser tabs that a message mentions', () => {
  const token = '@[browser-tab:chrome:7:@https%3A%2F%2Fa.test:Plums]';
  const mentions = [{ label: '@Plums', token }];
  const select = (text: string) =>
    selectedTabsFromMessageParts(buildMessageParts({ ...draft, text, mentions }));
  expect(select('Read @Plums')).toMatchObject([{ tabId: 7, origin: 'https://a.test' }]);
  expect(select(`Read ${token}`)).toEqual([]);
});

it('gets a sent message back as it was written', () => {
  expect(draftOfMessage(buildMessageParts(draft))).toEqual(draft);
  // The token of this mention has only a technical name.
  const mentions = [{ label: '@Summer look', token: '@[profile-ref:reference-kit:summer-look]' }];
  const named = { ...draft, text: 'Use @Summer look here', mentions };
  const parts = buildMessageParts(named);
  expect(draftOfMessage(userMessagePartsSchema.parse(parts))).toEqual(named);

  const tab = { label: '@进度 1', token: '@[browser-tab:chrome:7:%E8%BF%9B%E5%BA%A6%201]' };
  const withTab = buildMessageParts({ ...draft, text: 'Read @进度 1', mentions: [tab] });
  expect(draftOfMessage(withTab)).toMatchObject({ text: 'Read @进度 1', mentions: [tab] });
});

it('keeps files of the same name apart when a message is written again', () => {
  const text = '@[file:local:a/plan.md], @[file:local:b/plan.md] and @[file:local:plan.md]';
  const again = draftOfMessage([{ type: 'text', text }]);
  expect(again.text).toBe('@plan.md, @b/plan.md and @plan.md 2');
  const texts = buildMessageParts(again).map((part) => (part.type === 'text' ? part.text : ''));
  expect(texts.join('')).toBe(text);
});
