import type { Guest, GuestBridge, GuestBridgeOptions } from '#platform/shell/guests/api.ts';
import { type GuestBridgeKind, guestBridgeScript } from '#shared/embedded-apps/guest-bridges.ts';

/**
 * Gives the guest's later main documents one of the bridges that such pages know, for example `nkBridge`. Await it
 * before the guest loads its page.
 */
export function registerGuestBridge(
  guest: Pick<Guest, 'addBridge'>,
  kind: GuestBridgeKind,
  answer: GuestBridgeOptions['answer'],
): Promise<GuestBridge> {
  return guest.addBridge({ script: guestBridgeScript(kind), answer });
}
