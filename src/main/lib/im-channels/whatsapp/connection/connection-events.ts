import type { ConnectionUpdate } from '../library/whatsapp-library.ts';
import { readStatusCode } from './client-log.ts';

/** Why a connection ended. */
export type Disconnection =
  /** The user removed this computer from the linked devices. */
  | 'logged-out'
  /** Another program uses the same credentials. */
  | 'replaced'
  /** WhatsApp has blocked the account. */
  | 'forbidden'
  /** WhatsApp asks for a new connection, as it always does after a scan. */
  | 'restart-required'
  /** The network, or a time-out. */
  | 'lost';

const reasons: Readonly<Record<number, Disconnection>> = {
  401: 'logged-out',
  403: 'forbidden',
  440: 'replaced',
  515: 'restart-required',
};

export function explainDisconnection({ lastDisconnect }: ConnectionUpdate): Disconnection {
  return reasons[readStatusCode(lastDisconnect?.error) ?? 0] ?? 'lost';
}
