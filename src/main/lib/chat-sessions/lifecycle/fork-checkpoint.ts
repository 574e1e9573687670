import type { ForkTarget } from '#shared/chats/chat-requests.ts';
import type { ForkCheckpoint } from '#shared/chats/fork-checkpoint.ts';
import { findForkSource } from './fork-source.ts';

/** Returns whether an application may offer the message as a fork point. */
export function isConversationForkCheckpointAvailable(
  target: ForkTarget,
  { messageId, sdkSessionId, sdkAssistantMessageId, execution }: ForkCheckpoint,
): boolean {
  if (!execution || messageId !== target.messageId || !findForkSource(target)) return false;
  if (execution.runtimeStrategy !== 'zezezizi-native') return true;
  return sdkSessionId !== undefined && sdkAssistantMessageId !== undefined;
}
