import { expect, it, vi } from 'vitest';
import { startOtlpCollector } from '#test/otlp-collector.ts';
import { isValidPerformanceExportConfig } from './export-config.ts';
import { PerformanceExporter, type PostMetrics } from './performance-exporter.ts';
import { RunIndicators } from './run-indicators.ts';

const config = {
  tenant: 'tenant',
  appStage: 'PROD' as const,
  endpoint: 'https://metrics.example/v1/metrics',
  appVersion: '1.0.0',
  platform: 'linux',
  instance: 'instance',
};
const identity = {
  uid: 'user',
  org_id: '',
  authContextGeneration: 0,
  identityVersion: 1,
  profileGeneration: 1,
};

it.each([
  [{}, true],
  [{ identity }, true],
  [{ identity: { ...identity, identityVersion: -1 } }, false],
  [{ identity: { ...identity, uid: '' } }, false],
  [{ tenant: 'a.b' }, false],
  [{ tenant: 'a'.repeat(65) }, false],
  [{ appStage: 'TEST' }, false],
  [{ endpoint: `${config.endpoint}?a=1` }, false],
  [{ endpoint: `${config.endpoint}/` }, false],
  [{ endpoint: 'http://metrics.example/v1/metrics' }, false],
  [{ endpoint: 'https://me@metrics.example/v1/metrics' }, false],
  [{ endpoint: 'http://127.0.0.1:4318/v1/metrics' }, true],
])('checks the configuration with %j', (change, isValid) => {
  expect(isValidPerformanceExportConfig({ ...config, ...change })).toBe(isValid);
});

const post: PostMetrics = async (endpoint, body, signal) => {
  const response = await fetch(endpoint, {
    method: 'POST',
    headers: { 'content-type': 'application/x-protobuf' },
    body: new Uint8Array(body),
    redirect: 'error',
    signal,
  });
  return { ok: response.ok, body: new Uint8Array(await response.arrayBuffer()) };
};

it('tells the collector how many runs of the last five minutes were slow', async () => {
  const collector = await startOtlpCollector();
  const indicators = new RunIndicators();
  const onFailed = vi.fn<() => void>();
  let now = 0;
  const exporter = new PerformanceExporter({ indicators, post, onFailed, now: () => now });
  exporter.configure({ ...config, endpoint: `${collector.url}/v1/metrics`, identity });
  await exporter.exportPerformanceMetrics();
  expect(collector.received).toEqual([]);

  indicators.add({ kind: 'interaction', durationMs: 900 }, 0);
  now = 5 * 60_000;
  indicators.add({ kind: 'ready', durationMs: 100 }, now);
  indicators.add({ kind: 'interaction', durationMs: 100 }, now);
  indicators.add({ kind: 'interaction', durationMs: 300 }, now);
  await exporter.exportPerformanceMetrics();
  expect(collector.refusals).toEqual([]);
  const sent = JSON.stringify(collector.received[0]!.body);
  expect(sent).toContain('"name":"nuvikwork_desktop_performance_observed_5m"');
  const points = [...sent.matchAll(/"asInt":"(\d)"/g)].map(([, value]) => Number(value));
  expect(points).toEqual([1, 2, 0, 1]);
  expect(onFailed).not.toHaveBeenCalled();

  collector.failure = { status: 302, headers: { location: collector.url } };
  await exporter.exportPerformanceMetrics();
  expect(onFailed).toHaveBeenCalledOnce();
  exporter.close();
  await exporter.exportPerformanceMetrics();
  expect(onFailed).toHaveBeenCalledOnce();
});

it('notices that a collector has refused some of the metrics', async () => {
  const indicators = new RunIndicators();
  indicators.add({ kind: 'ready' }, 0);
  const onFailed = vi.fn<() => void>();
  // A partial success that rejects one data point.
  const body = Uint8Array.of(0x0a, 0x02, 0x08, 0x01);
  const exporter = new PerformanceExporter({
    indicators,
    post: async () => ({ ok: true, body }),
    onFailed,
    now: () => 0,
  });
  exporter.configure(config);
  await exporter.exportPerformanceMetrics();
  expect(onFailed).toHaveBeenCalledOnce();
});
