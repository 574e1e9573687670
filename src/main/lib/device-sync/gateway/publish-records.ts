import {
  GATEWAY_ROUTE,
  MAX_GATEWAY_PAYLOAD_BYTES,
  type PublishRecords,
} from '#shared/device-sync/gateway-frames.ts';
import type { DeviceGatewayClient } from './device-gateway-client.ts';

/** Leaves room for the list around the records. */
const maxRecordsBytes = MAX_GATEWAY_PAYLOAD_BYTES - 1024;

export interface SessionRecordsUpdate extends Pick<PublishRecords, 'records' | 'removed'> {
  /** Says that there are no other sessions. */
  isComplete?: boolean;
}

/** Sends the gateway records of sessions, in as many requests as their size takes. */
export async function publishRecords(
  client: DeviceGatewayClient,
  { records, removed, isComplete = false }: SessionRecordsUpdate,
): Promise<void> {
  const send = (body: PublishRecords) =>
    client.call(GATEWAY_ROUTE.publishRecords, Buffer.from(JSON.stringify(body)));
  let batch: PublishRecords['records'] = [];
  let size = 0;
  for (const record of records) {
    const added = Buffer.byteLength(JSON.stringify(record)) + 1;
    if (size + added > maxRecordsBytes) {
      await send({ records: batch });
      [batch, size] = [[], 0];
    }
    batch.push(record);
    size += added;
  }
  if (batch.length > 0) await send({ records: batch });
  const session_ids = isComplete ? records.map(({ sessionId }) => sessionId) : undefined;
  if (session_ids || removed?.length) await send({ records: [], removed, session_ids });
}
