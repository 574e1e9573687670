import { modelFields } from '#main/lib/data/chats/core/chat-fields.ts';
import { SubChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { getSubChatById, type SubChatRow } from '#main/lib/data/chats/read-chats.ts';
import type { ForkExecution } from '#shared/chats/fork-checkpoint.ts';
import { isRecord } from '#shared/json.ts';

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
