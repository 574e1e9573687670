import {
  type ChatWindowBroadcast,
  chatWindowBroadcast,
} from '#main/lib/chat-sessions/fan-out/window-broadcast.ts';
import { assertChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type {
  ImBindingChanged,
  ImChannelWindowPayloads,
} from '#shared/im-channels/window-events.ts';

/** Sends a channel event to every window. Throws if a chat that it names belongs to another identity. */
export function broadcastChannelUiEvent<Event extends keyof ImChannelWindowPayloads>(
  event: Event,
  payload: ImChannelWindowPayloads[Event],
  windows: Pick<ChatWindowBroadcast, 'broadcastChatSessionUiEvent'> = chatWindowBroadcast,
): void {
  const { imChatId, boundToChatId } = payload as Partial<ImBindingChanged>;
  if (imChatId) assertChatIdentityAccess(imChatId);
  if (boundToChatId) assertChatIdentityAccess(boundToChatId);
  windows.broadcastChatSessionUiEvent(event, { ...payload });
}
