import { expect, it, onTestFinished, vi } from 'vitest';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { Replay } from './replay.ts';

const place = { chatId: 'chat', subChatId: 'sub' };
const answer = { role: 'assistant', metadata: {}, createdAt: new Date() } as const;

it('plays a very long conversation in less than a minute', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const text = '😀'.repeat(1_000_000);
  const thoughts = Array.from({ length: 500 }, (_, index) => ({
    type: 'tool-Read' as const,
    toolCallId: `call-${index}`,
    toolName: 'Read',
    state: 'output-available' as const,
  }));
  const messages: StoredMessage[] = [
    { ...answer, id: 'a', sequence: 0, parts: [{ type: 'text', text }] },
    { ...answer, id: 'b', sequence: 1, parts: thoughts },
  ];
  const replay = new Replay(place, messages);
  const shown: string[] = [];
  replay.source.follow(({ channel, event }) => {
    if (channel !== 'chat:stream-chunk' || !('parts' in event.chunk)) return;
    const [part] = event.chunk.parts;
    if (part?.type === 'text') shown.push(part.text);
  });
  const signal = new AbortController().signal;
  const startedAt = Date.now();
  const playing = replay.play(signal);
  await vi.runAllTimersAsync();
  await playing;
  expect(Date.now() - startedAt).toBeLessThan(60_000);
  expect(shown.length).toBeGreaterThan(10);
  expect(new Set(shown.map((one) => one.at(-1)))).toEqual(new Set(['😀'.at(-1)]));
});
