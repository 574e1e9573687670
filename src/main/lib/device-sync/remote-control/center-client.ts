import { type ServiceClient, ServiceError } from '#main/auth/api/service-client.ts';
import { isRecord } from '#shared/json.ts';
import type { EnvMetadataClient } from './environment-metadata.ts';
import { type ImportClient, RcImportError } from './history-import.ts';

/** Sends earlier messages and what this computer offers to the remote-control center. */
export function createCenterClient(
  client: Pick<ServiceClient, 'send'>,
): ImportClient & EnvMetadataClient {
  return {
    async uploadBatch(remoteSessionId, events) {
      const path = `sessions/${encodeURIComponent(remoteSessionId)}/import`;
      try {
        const { data } = await client.send({ method: 'POST', path, json: { events } });
        const lastSequence = isRecord(data) ? Number(data.last_sequence_num) : 0;
        return lastSequence || 0;
      } catch (error) {
        throw toImportError(error);
      }
    },
    patchMetadata: (environmentId, operations) =>
      client.send({
        method: 'PATCH',
        path: `environments/${encodeURIComponent(environmentId)}/metadata`,
        json: { operations },
      }),
  };
}

/** Says whether the events can be sent again, in smaller batches or later. */
function toImportError(error: unknown): unknown {
  if (!(error instanceof ServiceError)) return error;
  const { reason, status = 0, payload } = error.failure;
  if (status === 413) {
    const limits = isRecord(payload) && isRecord(payload.limits) ? payload.limits : {};
    const { batch_max_events: batchMaxEvents } = limits;
    return new RcImportError(
      'resplit',
      typeof batchMaxEvents === 'number' ? { batchMaxEvents } : {},
    );
  }
  const isTransient = reason === 'unreachable' || status === 429 || status >= 500;
  return isTransient ? new RcImportError('transient') : error;
}
