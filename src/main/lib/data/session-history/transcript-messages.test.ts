import { expect, test } from 'vitest';
import type { ContentBlock } from '#shared/model-api/messages.ts';
import type { SdkTranscriptEntry } from './transcript-entry.ts';
import { normalizeTranscriptImagePart, restoreLocalImageSources } from './transcript-images.ts';
import {
  mergeAssistantMetadata,
  transcriptMessagesToStoredMessages,
} from './transcript-messages.ts';
import { subagentMessagesToNestedParts } from './transcript-parts.ts';

function entry(
  role: 'user' | 'assistant',
  content: string | ContentBlock[],
  more: object = {},
): SdkTranscriptEntry {
  const { stop_reason, ...rest } = more as { stop_reason?: string };
  const message = { role, content, stop_reason };
  return { type: role, timestamp: '2026-01-31T10:00:00.000Z', message, ...rest };
}

const call = (id: string): ContentBlock => ({
  type: 'tool_use',
  id,
  name: 'Bash',
  input: { command: id },
});
const result = (id: string, more: object = {}): ContentBlock => ({
  type: 'tool_result',
  tool_use_id: id,
  content: `${id} done`,
  ...more,
});

test('converts a transcript to the messages of a conversation', () => {
  const interrupted = 'The call was interrupted before it was finished.';
  const messages = transcriptMessagesToStoredMessages(
    [
      entry('user', 'Go<system-reminder>secret</system-reminder>', { uuid: 'u1' }),
      entry('assistant', [{ type: 'text', text: 'Well' }, call('a'), call('b')], { uuid: 'a1' }),
      entry('user', [result('a'), result('unknown', { content: undefined })]),
      entry('user', [result('b', { content: interrupted, is_error: true })]),
      entry('user', '<system-reminder>news</system-reminder>', { isSynthetic: true }),
      entry('assistant', [call('c')], { uuid: 'a2' }),
      entry('user', [result('c', { is_error: true })], { tool_use_result: { stderr: 'no' } }),
      entry('assistant', 'Done', { stop_reason: 'end_turn' }),
    ],
    'chat',
    'sub',
    10,
  );
  expect(messages).toMatchObject([
    { id: 'u1', role: 'user', parts: [{ type: 'text', text: 'Go' }], sequence: 10 },
    {
      id: 'a1',
      role: 'assistant',
      metadata: {
        status: 'completed',
        source: 'sdk-transcript',
        sdkMessageUuid: 'a2',
        sdkMessageUuids: ['a1', 'a2'],
      },
      parts: [
        { type: 'text', text: 'Well' },
        { toolCallId: 'a', state: 'output-available', output: 'a done' },
        { toolCallId: 'b', state: 'call' },
        { toolCallId: 'c', state: 'output-error', output: { stderr: 'no' } },
        { type: 'text', text: 'Done' },
      ],
    },
  ]);
  expect(messages[1]?.parts[2]).not.toHaveProperty('output');
  const [unnamed] = transcriptMessagesToStoredMessages([entry('assistant', 'Hi')], 'chat', 'sub');
  expect(unnamed?.id).toBe('sdk-sub-0');
});

test('a merged answer lists each source entry once', () => {
  const second = { sdkMessageUuid: 'b', sdkMessageUuids: ['a', 'c'] };
  expect(mergeAssistantMetadata({ sdkMessageUuid: 'a' }, second)).toEqual({
    sdkMessageUuid: 'c',
    sdkMessageUuids: ['a', 'b', 'c'],
  });
  expect(mergeAssistantMetadata({ status: 'streaming' }, { status: 'completed' })).toEqual({
    status: 'completed',
  });
});

test('restores image paths only when they can be matched up', () => {
  const tag = (ordinal: number) =>
    `<user-pasted-image file="/${ordinal}.png" source="local-path" source-version="1" ordinal="${ordinal}"/>`;
  const text = { type: 'text' as const, text: tag(1) + tag(0) };
  const image = { type: 'data-image' as const, data: { base64Data: 'QQ==' } };
  const paths = (imageCount: number, expected = imageCount) =>
    restoreLocalImageSources([text, ...Array(imageCount).fill(image)], expected).flatMap((part) =>
      part.type === 'data-image' ? [part.data.filePath] : [],
    );
  expect(paths(2)).toEqual(['/0.png', '/1.png']);
  expect(paths(1)).toEqual([undefined]);
  expect(paths(3, 2)).toEqual([undefined, undefined, undefined]);
  expect(paths(0)).toEqual(['/0.png', '/1.png']);
  const source = { type: 'base64', data: 'QQ==' } as never;
  expect(normalizeTranscriptImagePart({ type: 'image', source })?.data.mediaType).toBe('image/png');
});

test('nests the parts of a sub-agent under the call that launched it', () => {
  const entries = [
    entry('user', 'Look'),
    entry('assistant', [{ type: 'text', text: 'One' }, call('t')]),
    entry('assistant', 'Two'),
  ];
  expect(subagentMessagesToNestedParts(entries, 'p', 3)).toMatchObject([
    { toolName: 'TaskText', toolCallId: 'p:subagent-text:3:0', parentToolUseId: 'p' },
    { toolName: 'Bash', toolCallId: 'p:t', parentToolUseId: 'p' },
    { toolName: 'TaskText', toolCallId: 'p:subagent-text:3:1', input: { text: 'Two' } },
  ]);
});
