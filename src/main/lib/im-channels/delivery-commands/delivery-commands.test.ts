import { expect, it } from 'vitest';
import type { FinalMessageRequest, Presentation } from '../framework/plugins/reply-records.ts';
import { toDeliveryOutcome } from './delivery-outcome.ts';
import { convertPresentation, toCommand } from './to-command.ts';

const target = {
  channelId: 'tamblo',
  conversationId: 'group-1',
  conversationType: 'group',
  opaqueRoute: { senderId: 'ann' },
} as const;
const text: Presentation = { kind: 'text', text: 'Hello' };
const document = {
  plainTextFallback: '',
  children: [
    {
      type: 'paragraph' as const,
      children: [
        { type: 'text' as const, text: 'See ', bold: true },
        {
          type: 'link' as const,
          url: 'https://a.test',
          children: [{ type: 'text' as const, text: 'it' }],
        },
      ],
    },
  ],
};
const remote = { id: '1', mediaType: 'image', source: { kind: 'remote', url: 'u' } } as const;
const local = { id: '2', mediaType: 'file', source: { kind: 'local-file', path: '/a' } } as const;

it.each<[Presentation, boolean, ReturnType<typeof convertPresentation>]>([
  [{ kind: 'markdown', markdown: '**a**', plainTextFallback: 'a' }, false, { text: '**a**' }],
  [{ kind: 'rich-text', document }, true, { text: '**See **[it](https://a.test)' }],
  [{ kind: 'rich-text', document }, false, { text: 'See it (https://a.test)' }],
  [{ kind: 'media', caption: 'Look', items: [remote] }, true, { text: 'Look', media: [] }],
  [
    { kind: 'media', items: [remote, local] },
    true,
    { text: '', media: [{ type: 'file', path: '/a', fileName: undefined, mimeType: undefined }] },
  ],
  [
    {
      kind: 'tool-progress',
      status: 'running',
      steps: [{ toolName: 'Read', safeDetail: 'a.txt' }, { toolName: 'Bash' }],
    },
    true,
    { text: '🔧 Read: a.txt\n🔧 Bash' },
  ],
  [
    { kind: 'question', title: 'Which?', options: [{ label: 'A' }, { label: 'B' }] },
    true,
    { text: 'Which?\n- A\n- B' },
  ],
  [{ kind: 'error', title: 'Oh', description: 'no' }, true, { text: '⚠️ **Oh**\n\nno' }],
])('shows %j as text', (presentation, isMarkdownAllowed, expected) => {
  expect(convertPresentation(presentation, isMarkdownAllowed)).toEqual(expected);
});

it('carries the hints of a request, and its order only with a lane', () => {
  const request: FinalMessageRequest = {
    target,
    presentation: text,
    logicalMessageId: 'm1',
    deliveryHints: { forcePlainText: true, turnComplete: true },
    sourceSubChatId: 'sub',
  };
  const command = toCommand({ ...request, sequence: 3 } as FinalMessageRequest, 'send-final', true);
  expect(command).toMatchObject({
    operation: 'send-final',
    conversationId: 'group-1',
    text: 'Hello',
    replyContext: { senderId: 'ann' },
    forcePlainText: true,
    turnComplete: true,
    sourceSubChatId: 'sub',
  });
  expect(command).not.toHaveProperty('sequence');
  const live = { ...request, lane: 'turn-1', sequence: 3 };
  expect(toCommand(live, 'update-live', true)).toMatchObject({ lane: 'turn-1', sequence: 3 });
});

it.each([
  [{ accepted: false, state: 'partial' }, 'failed', 'retry-all'],
  [{ accepted: true, state: 'pending' }, 'pending', undefined],
  [{ accepted: true, state: 'partial', error: 'a.pdf' }, 'partial_failed', 'retry-failed-parts'],
  [{ accepted: true }, 'sent', undefined],
] as const)('reports %j as %s', (acknowledgement, status, strategy) => {
  const outcome = toDeliveryOutcome('tamblo', 'm1', 'group-1', acknowledgement);
  expect(outcome).toMatchObject({ status, ...(strategy && { retry: { strategy } }) });
  const receipts = outcome.receipts.map(({ platformMessageId }) => platformMessageId);
  expect(receipts).toEqual(acknowledgement.accepted ? ['transport-ack:m1'] : []);
});
