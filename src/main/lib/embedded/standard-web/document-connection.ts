import {
  STANDARD_WEB_GUEST_PORT,
  type StandardWebPortOffer,
} from '#shared/standard-web/opening.ts';
import { identify } from './guest-notices.ts';
import type { GuestRecord } from './types.ts';

/** Connects the document with the owner's page as soon as both have asked for it. */
export function connectDocument(record: GuestRecord): void {
  const { port, input, descriptor, guest } = record;
  const { requestedBy } = port;
  if (!record.waitingForDirect || requestedBy === undefined || !guest) return;
  const origin = input.businessOrigin(requestedBy);
  // A page of another site gets no port, although the guest may pass through it, for example to sign in.
  if (!origin || origin !== URL.parse(guest.address)?.origin) {
    // In the in-app browser, the next ticket answers the document.
    if (!input.port) port.cancelRequest();
    return;
  }
  record.waitingForDirect = false;
  record.delivered = true;
  record.directDocument = { generation: descriptor.documentGeneration, origin };
  port.offer(createOffer(record, 'business'));
}

/** Takes the port back from the document. It keeps its own request for a port if `keepDirectRequest` is set. */
export function disconnectDocument(record: GuestRecord, keepDirectRequest = false): void {
  const { port, guest, delivered } = record;
  record.directDocument = undefined;
  record.waitingForDirect = false;
  record.delivered = false;
  if (!keepDirectRequest) port.cancelRequest();
  if (delivered && guest && !guest.isClosed) port.revoke(createOffer(record, 'container'));
}

function createOffer(
  record: GuestRecord,
  role: StandardWebPortOffer['role'],
): StandardWebPortOffer {
  return { type: STANDARD_WEB_GUEST_PORT, role, ...identify(record) };
}
