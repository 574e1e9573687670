import * as z from 'zod';
import { CodedError } from '#shared/errors.ts';
import { readTambloWhitelistErrorCode } from '../api/ipv4-fallback.ts';
import { jsonRequest } from '../api/json-request.ts';
import type { TambloRequest } from '../api/requests.ts';

export const robotMessageTopic = '/v1.0/robot/messages';
export const cardCallbackTopic = '/v1.0/card/callbacks';

const subscriptions = [robotMessageTopic, cardCallbackTopic].map((topic) => ({
  type: 'CALLBACK',
  topic,
}));

const answerSchema = z.object({
  endpoint: z.url({ protocol: /^wss?$/ }),
  ticket: z.string().min(1),
});

/** Registers for the events of an application and returns the address of the socket that brings them. */
export async function openTambloConnection(
  { clientId, clientSecret }: { clientId: string; clientSecret: string },
  streamGatewayUrl: string,
  request: TambloRequest,
): Promise<string> {
  const response = await request(
    streamGatewayUrl,
    jsonRequest({ clientId, clientSecret, subscriptions, ua: 'nuvikwork' }),
  );
  if (await readTambloWhitelistErrorCode(response)) throw new CodedError('TAMBLO_ADDRESS_REFUSED');
  if ([400, 401, 403].includes(response.status)) throw new CodedError('TAMBLO_CREDENTIALS_REFUSED');
  if (!response.ok) throw new Error(`Tamblo stream gateway answered ${response.status}`);
  const { endpoint, ticket } = answerSchema.parse(await response.json());
  const address = new URL(endpoint);
  // The ticket is as good as the application's credentials.
  if (address.protocol === 'ws:' && new URL(streamGatewayUrl).protocol === 'https:') {
    throw new Error('Tamblo stream gateway offers an unencrypted connection');
  }
  address.searchParams.set('ticket', ticket);
  return address.href;
}
