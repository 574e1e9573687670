import { expect, test } from 'vitest';
import { PreviewEventFeed, ReliableOutbox } from './run-feeds.ts';

test('events are reported until they are acknowledged, whoever reads them and when', async () => {
  const outbox = new ReliableOutbox();
  const readAll = async (ownerRunId: string): Promise<string[]> => {
    const types: string[] = [];
    for await (const event of outbox.read({ ownerRunId })) {
      types.push(`${event.ownerRevision} ${event.type}`);
    }
    return types;
  };
  const early = readAll('run');
  const { sourceEventId } = outbox.append('run', 'run.started', { startedAt: 'now' });
  outbox.append('other', 'run.cancel_requested', {});
  const end = { completedAt: 'now' };
  outbox.append('run', 'run.completed', end);
  expect(await early).toEqual(['1 run.started', '2 run.completed']);
  outbox.acknowledge(sourceEventId);
  expect(await readAll('run')).toEqual(['2 run.completed']);

  const stopped = new AbortController();
  const waiting = outbox.read({ ownerRunId: 'other', signal: stopped.signal });
  await waiting.next();
  const next = waiting.next();
  stopped.abort();
  expect(await next).toEqual({ done: true, value: undefined });
});

test('a slow reader gets only the newest previews, and each only once', async () => {
  expect(() => new PreviewEventFeed(0)).toThrow('must be a positive safe integer');
  const feed = new PreviewEventFeed(2);
  const publish = (delta: string): void =>
    feed.publish({
      delivery: 'preview',
      ownerRunId: 'run',
      type: 'output_text.delta',
      payload: { delta },
    });
  for (const delta of ['a', 'b', 'c']) publish(delta);
  const reader = feed.iterate({ ownerRunId: 'run' });
  const read = async () => (await reader.next()).value?.payload.delta;
  expect([await read(), await read()]).toEqual(['b', 'c']);
  const later = read();
  feed.clear('run');
  publish('d');
  expect(await later).toBe('d');
});
