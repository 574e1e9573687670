import { expect, test } from 'vitest';
import type { InboundMessage } from '../plugins/inbound-message.ts';
import {
  buildAutoReplyFromQueueState,
  formatAutoReplyFallback,
} from '../platform-adapter/auto-reply.ts';
import { createChannelInboundEnvelope, toInboundMessage } from '../plugins/inbound-envelope.ts';
import { beautifyMentionsForIm } from '../sessions/mention-texts.ts';
import { createMessageDedup } from './message-dedup.ts';
import { isFilePlaceholderText } from './placeholder-texts.ts';
import { buildImRuntimeReminders, imRuntimeReminderText } from './runtime-reminders.ts';

const message: InboundMessage = {
  channelId: 'slack',
  conversationId: 'C1',
  conversationType: 'group',
  sender: { id: 'U1', name: 'Ann' },
  form: 'typed',
  content: { text: 'plain' },
  messageId: 'm1',
  timestamp: 1,
};
const document = { children: [], plainTextFallback: 'formatted' };
const flatten = (content: InboundMessage['content'], replyContext?: unknown) =>
  toInboundMessage(
    createChannelInboundEnvelope({ ...message, content, replyContext: replyContext as never }),
  );

test('flattening keeps a message’s text, formatting, files and boundaries', () => {
  expect(flatten({ text: 'plain', richText: document }).content).toEqual({
    text: 'formatted',
    richText: document,
  });
  const parts = [
    { kind: 'text', text: ' one' },
    { kind: 'text', text: ' two ' },
    { kind: 'file', media: { path: '/a' } },
  ] as const;
  expect(flatten({ text: '', parts: [...parts] }).content).toEqual({
    text: 'one\n two',
    media: [{ type: 'file', path: '/a' }],
    parts,
  });
  expect(flatten({ text: 'ignored', parts: [] }).content).toEqual({ text: '', parts: [] });
  expect(flatten({ text: 'a' }, 'not a record').replyContext).toBeUndefined();
});

test('ids are forgotten after their time, at the latest when many have gathered', () => {
  let now = 0;
  const dedup = createMessageDedup({ ttlMs: 10, cleanupThreshold: 3, now: () => now });
  dedup.markProcessed('a');
  dedup.markProcessed('');
  expect([dedup.isProcessed('a'), dedup.isProcessed('')]).toEqual([true, false]);
  now = 11;
  dedup.markProcessed('b');
  dedup.markProcessed('c');
  now = 5;
  expect(['a', 'b', 'c'].map((id) => dedup.isProcessed(id))).toEqual([false, true, true]);
});

test('references in a prompt become readable', () => {
  const prompt =
    'See @[file:local:/a/report.pdf]\n@[folder:external:/a/b] @[skill:weekly#plugin-skill:x] ' +
    '@[plugin:host:Notes] @[task:42:Plan: May] @[quote:9]';
  expect(beautifyMentionsForIm(prompt)).toBe(
    'See 📄 report.pdf 📁 b ⚡ weekly#plugin-skill:x 🧩 Notes 📋 Plan: May [Quote]',
  );
});

test.each([
  ['[File: report.pdf]', true],
  ['[文件：报告.pdf]', true],
  ['[Video]', true],
  ['[File: draft [1].pdf]\n[Video message]', true],
  ['Send me the [File] please', false],
  ['[File: report.pdf] is wrong on page 3', false],
  ['[File: a.pdf] differs from [File: b.pdf]', false],
  ['[File: report.pdf]\nPlease fix the total', false],
])('%s stands for a file: %s', (text, expected) => {
  expect(isFilePlaceholderText(text)).toBe(expected);
});

test('an automatic reply lists what runs and what waits', () => {
  const context = { text: 'Build it', senderName: 'Bob', hasImage: true, hasFile: false };
  const state = {
    running: { callerContext: context, startedAt: 0 },
    queued: [{ callerContext: { text: 'Then test' } }, { callerContext: { source: 'desktop' } }],
  };
  expect(formatAutoReplyFallback(buildAutoReplyFromQueueState(message, false, state))).toBe(
    'Working on it…',
  );
  const reply = buildAutoReplyFromQueueState(message, true, state, 90_500);
  expect(reply.currentTask).toMatchObject({ elapsedSeconds: 90 });
  expect(formatAutoReplyFallback(reply).split('\n\n')).toEqual([
    'Your message is waiting. It will be answered next.',
    'Working on: "Build it" 🖼️ (1 min)',
    'Waiting:\n- "Then test"\n- a message from the desktop application',
    '---',
    'You can stop the current task in the desktop application.',
  ]);
  const idle = buildAutoReplyFromQueueState(message, true, { queued: state.queued });
  expect(idle).toMatchObject({ currentTask: null, pendingMessages: [{ text: 'Then test' }, {}] });
});

test('reminders name the sender only in groups, and neither bots nor the sender among the mentioned', () => {
  const mentions = [
    { id: 'U1', name: 'Ann' },
    { id: 'B1', name: 'Bot', isBot: true },
  ];
  const direct = { ...message, conversationType: 'direct' as const, mentions };
  expect(buildImRuntimeReminders(direct, ['', 'extra'])).toEqual([
    imRuntimeReminderText(''),
    'extra',
  ]);
  expect(buildImRuntimeReminders({ ...message, mentions })).toEqual([
    imRuntimeReminderText(' This message is from user "Ann" (ID: U1).'),
  ]);
});
