import { ValueType } from '@opentelemetry/api';
import { ProtobufMetricsSerializer } from '@opentelemetry/otlp-transformer';
import {
  AggregationTemporality,
  DataPointType,
  type ResourceMetrics,
} from '@opentelemetry/sdk-metrics';
import { resourceFromAttributes } from '@opentelemetry/resources';
import { isValidPerformanceExportConfig, type PerformanceExportConfig } from './export-config.ts';
import type { RunIndicator, RunIndicators } from './run-indicators.ts';

const timeoutMs = 5000;

export interface MetricsReply {
  ok: boolean;
  body: Uint8Array;
}

/** Posts a body of the protocol. Redirects are errors. */
export type PostMetrics = (
  endpoint: string,
  body: Uint8Array,
  signal: AbortSignal,
) => Promise<MetricsReply>;

interface Deps {
  indicators: Pick<RunIndicators, 'snapshot'>;
  post: PostMetrics;
  onFailed: () => void;
  /** Returns a time in milliseconds that never goes back. */
  now?: () => number;
}

/** Sends the run indicators to a metrics collector, one request at a time. */
export class PerformanceExporter {
  readonly #deps: Deps;
  #config: PerformanceExportConfig | undefined;
  #isExporting = false;
  #isClosing = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  configure(config: PerformanceExportConfig | undefined): void {
    this.#config = config;
  }

  close(): void {
    this.#isClosing = true;
  }

  /** Sends the current indicators, if there are any and the configuration is valid. Never rejects. */
  async exportPerformanceMetrics(): Promise<void> {
    const config = this.#config;
    if (this.#isClosing || this.#isExporting || !config) return;
    const { indicators, post, onFailed, now = () => performance.now() } = this.#deps;
    const current = indicators.snapshot(now());
    if (!isValidPerformanceExportConfig(config) || current.length === 0) return;
    this.#isExporting = true;
    const limit = new AbortController();
    const timer = setTimeout(() => limit.abort(), timeoutMs);
    try {
      const body = serializeRunIndicatorMetrics(current, config);
      const reply = await post(config.endpoint, body, limit.signal);
      if (!reply.ok || hasRefusal(reply.body)) throw new Error('The collector refused the metrics');
    } catch {
      if (!this.#isClosing && this.#config === config) onFailed();
    } finally {
      clearTimeout(timer);
      this.#isExporting = false;
    }
  }
}

/** Returns the indicators as a request of the protocol, in its binary form. */
export function serializeRunIndicatorMetrics(
  indicators: readonly RunIndicator[],
  config: PerformanceExportConfig,
  nowMs = Date.now(),
): Uint8Array {
  const { tenant, appStage, identity, appVersion, platform, instance } = config;
  const time: [number, number] = [Math.floor(nowMs / 1000), (nowMs % 1000) * 1e6];
  const common = {
    app_name: 'nuvikwork-desktop',
    app_stage: appStage,
    tenant__: tenant,
    app_version: appVersion,
    platform,
    client_instance: instance,
    ...(identity && {
      uid: identity.uid,
      org_id: identity.org_id,
      auth_context_generation: identity.authContextGeneration,
      identity_version: identity.identityVersion,
      profile_generation: identity.profileGeneration,
    }),
  };
  const toMetric = (value: 'observed' | 'affected') => ({
    descriptor: {
      name: `nuvikwork_desktop_performance_${value}_5m`,
      description: 'Run indicator retained for five minutes',
      unit: '{run}',
      valueType: ValueType.INT,
    },
    aggregationTemporality: AggregationTemporality.DELTA,
    dataPointType: DataPointType.GAUGE as const,
    dataPoints: indicators.map((indicator) => ({
      startTime: time,
      endTime: time,
      attributes: { ...common, scenario: indicator.scenario },
      value: indicator[value],
    })),
  });
  const metrics: ResourceMetrics = {
    resource: resourceFromAttributes({
      'service.name': 'nuvikwork-desktop',
      'service.instance.id': instance,
    }),
    scopeMetrics: [
      {
        scope: { name: 'nuvikwork.desktop.performance' },
        metrics: [toMetric('observed'), toMetric('affected')],
      },
    ],
  };
  const body = ProtobufMetricsSerializer.serializeRequest(metrics);
  if (!body) throw new Error('The metrics could not be encoded');
  return body;
}

/** A collector can accept the request and refuse what it holds. */
function hasRefusal(body: Uint8Array): boolean {
  if (body.length === 0) return false;
  const { partialSuccess } = ProtobufMetricsSerializer.deserializeResponse(body);
  return Number(partialSuccess?.rejectedDataPoints ?? 0) > 0 || !!partialSuccess?.errorMessage;
}
