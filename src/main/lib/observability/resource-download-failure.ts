import { randomUUID } from 'node:crypto';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage, errorName } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { type TrackingService, trackingService } from './tracking-service.ts';

interface Classification {
  failureType: 'http_error' | 'timeout' | 'network_error' | 'integrity_error' | 'unknown';
  httpStatus?: number;
}

export interface ResourceDownloadFailure extends Partial<Classification> {
  scene: string;
  resource: string;
  resourceUrl: string;
  error?: unknown;
  attempts?: number;
  maxRetries?: number;
  version?: string;
  platform?: string;
  arch?: string;
  extra?: Record<string, unknown>;
}

const maxMessageLength = 500;

/** Reports that a download has failed for good. Never throws. */
export function trackResourceDownloadFailure(
  input: ResourceDownloadFailure,
  tracking: Pick<TrackingService, 'track'> = trackingService,
): void {
  try {
    const { error, scene, resource, attempts, version, platform, arch } = input;
    const classified = classifyFailure(error);
    const fields = Object.entries({
      schema_version: 1,
      event_id: randomUUID(),
      timestamp: Date.now(),
      scene,
      resource,
      resource_url: sanitizeUrl(input.resourceUrl),
      failure_type: input.failureType ?? classified.failureType,
      http_status: input.httpStatus ?? classified.httpStatus,
      error_message: error ? errorMessage(error).slice(0, maxMessageLength) : undefined,
      attempts,
      max_retries: input.maxRetries,
      version,
      platform,
      arch,
      ...input.extra,
    }).filter(([, value]) => value !== undefined);
    tracking.track({ event_type: 'resource_download_failure', ...Object.fromEntries(fields) });
  } catch {
    createCategoryLogger('Tracking').debug('resource download failure telemetry delivery failed');
  }
}

function classifyFailure(error: unknown): Classification {
  if (!error) return { failureType: 'unknown' };
  const statuses = isRecord(error) ? [error.status, error.statusCode] : [];
  const httpStatus = statuses.find((status) => typeof status === 'number');
  if (httpStatus !== undefined) return { failureType: 'http_error', httpStatus };
  if (errorName(error) === 'AbortError') return { failureType: 'timeout' };
  const message = errorMessage(error);
  const named = /HTTP (\d{3})\b/.exec(message)?.[1];
  if (named) return { failureType: 'http_error', httpStatus: Number(named) };
  return { failureType: /abort|timeout|timed out/i.test(message) ? 'timeout' : 'network_error' };
}

/** Drops credentials and the query. Of a local path, which may hold the user's name, only the file name stays. */
function sanitizeUrl(address: string): string | undefined {
  if (!/^https?:/.test(address)) return address.split(/[/\\]/).at(-1);
  const { origin, pathname } = new URL(address);
  return origin + pathname;
}
