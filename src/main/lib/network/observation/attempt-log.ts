import { randomUUID } from 'node:crypto';
import { Emitter } from '#shared/async/emitter.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { redactSecrets, sanitizeLogUrl } from '#main/lib/logging/log-redaction.ts';
import { classifyNetworkError, mapToAttemptPhase } from '../network-error.ts';
import { capRecord } from './cap-record.ts';
import { findFailedConnectionId } from './connection-observer.ts';
import { RingBuffer } from './ring-buffer.ts';
import { SlidingWindowCounter } from './sliding-window-counter.ts';
import type { SystemDnsRecord } from './system-dns.ts';

/** Marks an attempt in the main log. The rest of the line is JSON. */
export const NETWORK_ATTEMPT_LOG_MARKER = '[network-attempt]';

export interface AttemptStart {
  clientRequestId?: string;
  operation?: string;
  method: string;
  url: URL;
  mode: string;
}

export interface AttemptEnd {
  route: AttemptRoute;
  outcome: 'success' | 'failure' | 'cancelled';
  status?: number;
  error?: unknown;
  dns?: SystemDnsRecord;
}

export interface AttemptRoute {
  source: string;
  ipIndex?: number;
  ipTotal?: number;
}

interface AttemptResolution {
  source: string;
  hostname: string;
  ip_index?: number;
  ip_total?: number;
  fallback_used: boolean;
  disk_cache_used: boolean;
}

export interface AttemptRecord {
  client_request_id: string;
  operation?: string;
  method: string;
  url: string;
  mode: string;
  started_at: string;
  duration_ms: number;
  outcome: AttemptEnd['outcome'];
  status?: number;
  resolution: AttemptResolution;
  dns?: SystemDnsRecord;
  failure?: {
    type: string;
    phase: string;
    code?: string;
    raw_error_message: string;
    connection_id?: string;
  };
}

/** Logs the outcome of each request and keeps the latest records for diagnostics. */
export class AttemptLog {
  readonly #log: CategoryLogger;
  readonly #recent = new RingBuffer<AttemptRecord>(200);
  readonly #outcomes = new SlidingWindowCounter(5 * 60_000, 10);
  readonly #failed = new Emitter<AttemptRecord>();
  readonly onFailure = this.#failed.on;

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  /** Starts a record. Call the returned function when the headers arrive or the request fails. */
  begin({
    clientRequestId,
    operation,
    method,
    url,
    mode,
  }: AttemptStart): (end: AttemptEnd) => void {
    const startedAt = Date.now();
    const started = performance.now();
    return ({ route, outcome, status, error, dns }) => {
      this.#add({
        client_request_id: clientRequestId ?? randomUUID(),
        operation,
        method,
        url: sanitizeLogUrl(url),
        mode,
        started_at: new Date(startedAt).toISOString(),
        duration_ms: Math.round(performance.now() - started),
        outcome,
        status,
        resolution: buildAttemptResolution(url.hostname, mode, route),
        dns,
        failure: outcome === 'failure' ? describeFailure(error) : undefined,
      });
    };
  }

  values(count?: number): AttemptRecord[] {
    return this.#recent.values(count);
  }

  successRate(): number {
    return this.#outcomes.successRate();
  }

  #add(record: AttemptRecord): void {
    const capped = capRecord(record);
    this.#recent.push(capped);
    if (record.outcome !== 'cancelled') this.#outcomes.record(record.outcome === 'success');
    // Agents send many requests a minute, so only failures are logged by default.
    const level = record.outcome === 'failure' ? 'info' : 'debug';
    this.#log[level](`${NETWORK_ATTEMPT_LOG_MARKER} ${JSON.stringify(capped)}`);
    if (record.outcome === 'failure') this.#failed.emit(capped);
  }
}

function buildAttemptResolution(
  hostname: string,
  mode: string,
  route: AttemptRoute,
): AttemptResolution {
  return {
    source: normalizeRouteSourceForAttempt(route.source, mode),
    hostname,
    ip_index: route.ipIndex,
    ip_total: route.ipTotal,
    fallback_used: route.source === 'fallback-ip',
    disk_cache_used: route.source === 'disk-cache',
  };
}

/** Returns the route label under which an attempt is counted. */
export function normalizeRouteSourceForAttempt(
  route: string,
  mode: string,
  isNativeBypass = false,
): string {
  const name = route.toLowerCase();
  if (name === 'unknown') return name;
  if (isNativeBypass && (name === 'proxy' || mode === 'proxy')) return 'native-fetch-bypass';
  switch (name) {
    case 'direct':
    case 'httpdns':
    case 'proxy':
    case 'passthrough':
    case 'native-fetch-bypass':
      return name;
    case 'fallback':
    case 'fallback-ip':
      return 'fallback-ip';
    case 'disk-cache':
    case 'disk_cache':
    case 'disk_cache_probe':
      return 'disk-cache';
    case 'original_then_fallback':
    case 'disk_cache_then_original_fallback':
    case 'disk_cache_miss':
      return 'direct';
    default:
      return mode;
  }
}

function describeFailure(error: unknown): AttemptRecord['failure'] {
  const classified = classifyNetworkError(error);
  return {
    type: classified.type,
    phase: mapToAttemptPhase(classified),
    code: classified.code,
    raw_error_message: redactSecrets(classified.rawMessage),
    connection_id: findFailedConnectionId(error),
  };
}
