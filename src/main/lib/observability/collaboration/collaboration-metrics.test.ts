import { expect, onTestFinished, test } from 'vitest';
import { startOtlpCollector } from '#test/otlp-collector.ts';
import { createCollaborationBrontelMetrics } from './collaboration-metrics.ts';
import { provideMetricsCollector } from './metrics-collector.ts';

test('figures reach the collector, unless their identity has left', async () => {
  const collector = await startOtlpCollector();
  const stop = provideMetricsCollector({
    attributes: { tenant__: 'test' },
    async send(body) {
      const headers = { 'content-type': 'application/x-protobuf' };
      const init = { method: 'POST', headers, body: new Uint8Array(body) };
      const { ok } = await fetch(`${collector.url}/v1/metrics`, init);
      expect(ok).toBe(true);
    },
  });
  onTestFinished(stop);
  const metrics = createCollaborationBrontelMetrics();
  const record = metrics.createHistogram('load', {
    description: 'Time to load',
    boundaries: [1, 5],
    attributes: { outcome: 'success' },
  });
  const count = metrics.createCounter('repairs', 'Repairs');
  record(2, () => true);
  record(9, () => false);
  count(() => true);
  await metrics.flush();
  const { body } = collector.received.at(-1)!;
  expect(JSON.stringify(body)).toContain('"explicitBounds":[1,5]');
  expect(body).toMatchObject({
    resourceMetrics: [
      {
        scopeMetrics: [
          {
            metrics: [
              { name: 'load', unit: 's', histogram: { dataPoints: [{ count: '1', sum: 2 }] } },
              { name: 'repairs', unit: '1', sum: { dataPoints: [{}] } },
            ],
          },
        ],
      },
    ],
  });

  stop();
  record(3, () => true);
  await metrics.flush();
  expect(collector.received).toHaveLength(1);
});
