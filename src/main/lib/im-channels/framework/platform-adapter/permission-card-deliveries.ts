import type { PermissionCard } from '../plugins/channel-plugin.ts';

/** The cards that show the permission requests which are open. */
const deliveries = new Map<string, PermissionCard>();

/** Reports that a channel has delivered a permission request as a card. */
export function registerPermissionCardDelivery(
  channelId: string,
  requestId: string,
  card: PermissionCard,
): void {
  deliveries.set(keyOf(channelId, requestId), card);
}

export function findPermissionCardDelivery(
  channelId: string,
  requestId: string,
): PermissionCard | undefined {
  return deliveries.get(keyOf(channelId, requestId));
}

export function forgetPermissionCardDelivery(channelId: string, requestId: string): void {
  deliveries.delete(keyOf(channelId, requestId));
}

export function clearPermissionCardDeliveries(): void {
  deliveries.clear();
}

function keyOf(channelId: string, requestId: string): string {
  return JSON.stringify([channelId, requestId]);
}
