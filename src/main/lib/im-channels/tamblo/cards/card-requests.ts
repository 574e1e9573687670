import { randomUUID } from 'node:crypto';
import type { CategoryLogger } from '#shared/logger.ts';
import { defaultTambloEndpoints } from '../api/endpoints.ts';
import { jsonRequest } from '../api/json-request.ts';
import type { TambloRequest } from '../api/requests.ts';

/** Who sees a card. */
export type CardTarget =
  | { type: 'user'; userId: string }
  | {
      type: 'group';
      openConversationId: string;
      /** The members to mention: their names by their staff ids. */
      atUsers?: Record<string, string>;
    };

export interface CardOptions {
  target: CardTarget;
  accessToken: string;
  robotCode: string;
  log: CategoryLogger;
  request: TambloRequest;
}

interface CardUpdate {
  outTrackId: string;
  accessToken: string;
  log: CategoryLogger;
  request: TambloRequest;
}

const cardsAddress = `${defaultTambloEndpoints.apiBaseUrl}/v1.0/card`;

/** Shows a card of the template and returns its id, or undefined if the platform refuses it. */
export async function deliverCard(
  { target, accessToken, robotCode, log, request }: CardOptions,
  templateId: string,
  variables: Readonly<Record<string, string>>,
): Promise<string | undefined> {
  const outTrackId = randomUUID();
  const isDelivered = await send({ outTrackId, accessToken, log, request }, 'POST', {
    path: 'instances',
    body: {
      cardTemplateId: templateId,
      cardData: { cardParamMap: variables },
      // Presses on buttons come through the event stream.
      callbackType: 'STREAM',
      robotCode,
      target,
    },
  });
  return isDelivered ? outTrackId : undefined;
}

/** Changes variables of a card. Returns whether the platform took the change. */
export function updateCard(
  card: CardUpdate,
  variables: Readonly<Record<string, string>>,
): Promise<boolean> {
  const body = { cardData: { cardParamMap: variables } };
  return send(card, 'PUT', { path: 'instances', body });
}

/** Replaces a variable whose text grows while the card is read. `isFinal` ends the growing. */
export function streamCard(
  card: CardUpdate,
  { key, content, isFinal }: { key: string; content: string; isFinal: boolean },
): Promise<boolean> {
  return send(card, 'PUT', {
    path: 'streaming',
    // The platform ignores an update whose `guid` it has seen.
    body: { guid: randomUUID(), key, content, isFull: true, isFinalize: isFinal },
  });
}

async function send(
  { outTrackId, accessToken, log, request }: CardUpdate,
  method: 'POST' | 'PUT',
  { path, body }: { path: string; body: Record<string, unknown> },
): Promise<boolean> {
  const response = await request(
    `${cardsAddress}/${path}`,
    jsonRequest({ outTrackId, ...body }, { method, accessToken }),
  );
  if (!response.ok) {
    const reason = (await response.text()).slice(0, 300);
    log.warn('Tamblo card request failed', { path, outTrackId, status: response.status, reason });
  }
  return response.ok;
}
