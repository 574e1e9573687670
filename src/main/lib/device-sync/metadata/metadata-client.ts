import * as z from 'zod';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import {
  createServiceClient,
  ServiceError,
  type ServiceClientOptions,
  type ServiceRequest,
} from '#main/auth/api/service-client.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import {
  METADATA_PATH,
  recordsPageSchema,
  type ReportItem,
} from '#shared/device-sync/metadata-api.ts';
import { readBatchFailure, readReceipt, type ReportOutcome } from './metadata-reports.ts';
import type { MetadataEntityType } from './schema.ts';

/** Why a request is sent, where its path does not say it. */
type RequestPurpose = 'report' | 'object-reconciliation';

interface MetadataRequest extends ServiceRequest {
  purpose?: RequestPurpose;
}

interface Report {
  deviceId: string;
  sourceInstanceId: string;
  items: readonly ReportItem[];
}

interface RecordsQuery {
  type: MetadataEntityType;
  deviceId: string;
  namespace: string;
  cursor: string | undefined;
}

const requestTimeoutMs = 30_000;
const answerSchema = z.object({ receipts: z.array(z.unknown()) });

/** Calls the directory that all of the user's computers share. */
export class MetadataClient {
  readonly #service;
  /** The requests of a queue are sent one after another, so that a large upload does not hold up the sidebar. */
  readonly #queues = new KeyedMutex<string>();

  constructor(options: Pick<ServiceClientOptions, 'createSession'> = {}) {
    this.#service = createServiceClient({
      baseUrl: () => getOpenApiBaseUrl(),
      errorCodes: { default: 'METADATA_REQUEST_FAILED' },
      timeoutMs: requestTimeoutMs,
      ...options,
    });
  }

  call<Content>(
    { purpose, ...request }: MetadataRequest,
    schema: z.ZodType<Content>,
  ): Promise<Content> {
    const queue = queueOf(request.method, request.path, purpose);
    return this.#queues.run(queue, () => this.#service.call(request, schema));
  }

  /** Reports entries of this computer. Returns what has become of each of them, also if the request has failed. */
  async report(
    { deviceId, sourceInstanceId, items }: Report,
    signal: AbortSignal,
  ): Promise<{ outcomes: ReportOutcome[]; failure?: ServiceError }> {
    let wasSent = false;
    const json = { device_id: deviceId, source_instance_id: sourceInstanceId, items };
    const beforeSend = (): void => void (wasSent = true);
    const request = { method: 'POST', path: METADATA_PATH.reports, json, beforeSend, signal };
    try {
      const { receipts } = await this.call({ ...request, purpose: 'report' }, answerSchema);
      return { outcomes: items.map((item, index) => readReceipt(item, receipts[index])) };
    } catch (error) {
      if (!(error instanceof ServiceError)) throw error;
      const { status, payload, reason } = error.failure;
      // An answer that makes no sense does not say that the reports were refused.
      if (reason === 'invalid')
        return { outcomes: items.map(() => ({ kind: 'unknown' })), failure: error };
      return { outcomes: readBatchFailure(items, { wasSent, status, payload }), failure: error };
    }
  }

  /** Returns a page of what the directory holds of a computer. */
  listRecords(
    { type, deviceId, namespace, cursor }: RecordsQuery,
    signal: AbortSignal,
  ): Promise<z.infer<typeof recordsPageSchema>> {
    const query = { type, device_id: deviceId, namespace, cursor };
    const request = { method: 'GET', path: METADATA_PATH.records, query, signal };
    return this.call({ ...request, purpose: 'object-reconciliation' }, recordsPageSchema);
  }
}

const projectSessions = /^\/api\/v1\/session-projects\/[^/]+\/sessions$/;

/** Returns the name of the queue in which a request waits for its turn. */
export function queueOf(method: string, address: string, purpose?: RequestPurpose): string {
  const path = address.replace(/\?.*/, '');
  if (purpose === 'report') return 'report';
  if (purpose === 'object-reconciliation') return 'reconciliation';
  if (method !== 'GET') return 'commands';
  if (projectSessions.test(path)) return 'project-sessions';
  const queues: Record<string, string> = {
    [METADATA_PATH.preferences]: 'preferences',
    [METADATA_PATH.projects]: 'projects',
    [`${METADATA_PATH.sessions}/recent`]: 'recent',
    [`${METADATA_PATH.sessions}/pinned`]: 'pinned',
    [METADATA_PATH.sessions]: 'sessions',
  };
  return queues[path] ?? 'commands';
}
