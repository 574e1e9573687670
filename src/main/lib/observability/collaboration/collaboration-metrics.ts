import { ProtobufMetricsSerializer } from '@opentelemetry/otlp-transformer';
import { resourceFromAttributes } from '@opentelemetry/resources';
import {
  AggregationTemporality,
  MeterProvider,
  PeriodicExportingMetricReader,
  type PushMetricExporter,
} from '@opentelemetry/sdk-metrics';
import { findMetricsCollector } from './metrics-collector.ts';

/** Returns whether the identity is still the one that was measured. */
export type MetricsGuard = () => boolean;

interface HistogramOptions {
  description: string;
  /** In seconds. */
  boundaries: number[];
  attributes?: Readonly<Record<string, string>>;
}

export type CollaborationMetrics = ReturnType<typeof createCollaborationBrontelMetrics>;

const exportIntervalMs = 60_000;

/** Measures the collaboration. The figures go to the collector once a minute, and nowhere while there is none. */
export function createCollaborationBrontelMetrics() {
  const reader = new PeriodicExportingMetricReader({
    exporter: collectorExporter,
    exportIntervalMillis: exportIntervalMs,
    exportTimeoutMillis: exportIntervalMs / 2,
  });
  const resource = resourceFromAttributes({ 'service.name': 'nuvikwork-desktop' });
  const provider = new MeterProvider({ resource, readers: [reader] });
  const meter = provider.getMeter('nuvikwork.desktop.collaboration');
  return {
    createCounter(name: string, description: string): (guard: MetricsGuard) => void {
      const counter = meter.createCounter(name, { description, unit: '1' });
      return (guard) => {
        if (guard()) counter.add(1, findMetricsCollector()?.attributes);
      };
    },
    createHistogram(
      name: string,
      { description, boundaries: explicitBucketBoundaries, attributes }: HistogramOptions,
    ): (seconds: number, guard: MetricsGuard) => void {
      const advice = { explicitBucketBoundaries };
      const histogram = meter.createHistogram(name, { description, unit: 's', advice });
      return (seconds, guard) => {
        if (!guard()) return;
        histogram.record(seconds, { ...findMetricsCollector()?.attributes, ...attributes });
      };
    },
    /** Sends what has not been sent. */
    flush: () => provider.forceFlush(),
  };
}

const collectorExporter: PushMetricExporter = {
  export(metrics, done) {
    const collector = findMetricsCollector();
    const body = collector && ProtobufMetricsSerializer.serializeRequest(metrics);
    if (!body) return done({ code: 0 });
    collector.send(body).then(
      () => done({ code: 0 }),
      (error: Error) => done({ code: 1, error }),
    );
  },
  selectAggregationTemporality: () => AggregationTemporality.DELTA,
  forceFlush: async () => {},
  shutdown: async () => {},
};
