import { expect, it, onTestFinished } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { startOtlpCollector } from '#test/otlp-collector.ts';
import { plantedSecrets } from '#test/planted-secrets.ts';
import { type Report, ReportPipe } from './report-pipe.ts';

const report = (name: string, attributes: Report['attributes'] = {}): Report => ({
  stream: 'usage',
  name,
  timeMs: Date.now(),
  attributes,
});

async function startPipe() {
  const collector = await startOtlpCollector();
  const pipe = new ReportPipe({
    destination: { url: `${collector.url}/`, headers: { 'api-key': 'mine' } },
    fetch,
    resource: { 'service.name': 'test' },
    log: silentLogger,
    flushDelayMs: 5,
    firstRetryMs: 5,
  });
  onTestFinished(() => pipe.close());
  return { collector, pipe };
}

it('delivers reports in batches, in the form of the protocol and without secrets', async () => {
  const { collector, pipe } = await startPipe();
  const user = { user_id: 'u', count: 3, ratio: 0.5, isNew: true, list: ['a'], none: null };
  pipe.add(report('one', user));
  pipe.add(report('two', { detail: plantedSecrets.map(({ text }) => text).join('\n') }));
  await eventually(() => collector.logs.length).toBe(2);
  expect(collector.received).toHaveLength(1);
  expect(collector.received[0]!.headers['api-key']).toBe('mine');
  const [one] = collector.logs;
  expect(one).toEqual({
    name: 'one',
    scope: 'nuvikwork.desktop.usage',
    attributes: { user_id: 'u', count: 3, ratio: 0.5, isNew: true, list: '["a"]' },
  });
  const sent = JSON.stringify(collector.logs);
  expect(plantedSecrets.filter(({ secret }) => sent.includes(secret))).toEqual([]);
});

it('tries again while the collector is away, and gives up what it refuses', async () => {
  const { collector, pipe } = await startPipe();
  collector.failure = { status: 503 };
  expect(await pipe.send([report('now')])).toBe('retry');
  pipe.add(report('later'));
  await eventually(() => pipe.status.failure).toBe('HTTP 503');
  collector.failure = undefined;
  await eventually(() => collector.logs.map(({ name }) => name)).toEqual(['later']);
  collector.failure = { status: 400 };
  expect(await pipe.send([report('refused')])).toBe('terminal');
  collector.failure = { status: 302, headers: { location: collector.url } };
  expect(await pipe.send([report('redirected')])).toBe('terminal');
  await pipe.close();
  expect(pipe.add(report('closed'))).toBe(false);
});

it('delivers reports whatever their values are', async () => {
  const { collector, pipe } = await startPipe();
  pipe.add(report('endless', { ratio: Infinity }));
  pipe.add({ ...report('between'), timeMs: 1_700_000_000_000.123 });
  pipe.add({ ...report('timeless'), timeMs: Number.NaN });
  pipe.add(report('next'));
  const names = ['endless', 'between', 'timeless', 'next'];
  await eventually(() => collector.logs.map(({ name }) => name)).toEqual(names);
  expect(collector.refusals).toEqual([]);
});

it('sends nothing more once reports are not wanted', async () => {
  const { collector, pipe } = await startPipe();
  pipe.add(report('unwanted'));
  pipe.discard();
  await pipe.close();
  expect(await pipe.send([report('late')])).toBe('retry');
  expect(collector.received).toEqual([]);
});
