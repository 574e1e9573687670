import { modelFields } from '#main/lib/data/chats/chat-fields.ts';
import { SubChatFields } from '#main/lib/data/chats/define-chat-field.ts';
import { getSubChatById, type SubChatRow } from '#main/lib/data/chats/read-chats.ts';
import type { ForkTarget } from '#shared/chats/chat-requests.ts';
import type { ForkCheckpoint, ForkExecution } from '#shared/chats/fork-checkpoint.ts';
import { isRecord } from '#shared/json.ts';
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

/** Freezes the conversation's route when a turn starts. The user may switch the model before the turn ends. */
export function captureForkExecution(subChatId: string): ForkExecution | undefined {
  const subChat = getSubChatById(subChatId);
  if (!subChat) return undefined;
  const { modelLevel, ext } = subChat;
  return { modelLevel, ext, runtimeStrategy: readRuntimeStrategy(subChat) };
}

/** Returns how the conversation's engine resumes a session. Without a stored route, our own engine runs it. */
export function readRuntimeStrategy({ ext }: SubChatRow): ForkExecution['runtimeStrategy'] {
  const { modelExecutionRouteV2, modelExecutionRoute } = new SubChatFields(ext).getAll(modelFields);
  const route = modelExecutionRouteV2 ?? modelExecutionRoute;
  const harness = (isRecord(route) && route.harness) || 'dovri-cli';
  return harness === 'dovri-cli' ? 'zezezizi-native' : 'engine-host-checkpoint';
}
