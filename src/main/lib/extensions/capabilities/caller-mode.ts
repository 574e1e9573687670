import {
  type CapabilityRequest,
  type CapabilityResult,
  fail,
} from '#main/lib/capabilities/capability.ts';
import { findCallerNamespace } from '#main/lib/data/chats/read-chats.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface CallerModeDeps {
  /** Returns the product's app modes. */
  modes: () => readonly { id: string; sessionNamespace: string }[];
  log: CategoryLogger;
}

/** Runs the operation with the app mode of the calling task, which need not be the one on screen. */
export async function withCallerSkillMode(
  { requestContext }: CapabilityRequest,
  operation: (modeId: string) => Promise<CapabilityResult>,
  { modes, log }: CallerModeDeps,
): Promise<CapabilityResult> {
  const { sourceChatId: chatId, subChatId } = requestContext;
  const namespace = findCallerNamespace({ chatId, subChatId });
  const mode = modes().find(({ sessionNamespace }) => sessionNamespace === namespace);
  if (namespace === undefined || !mode) return fail('Caller session context unavailable');
  try {
    return await operation(mode.id);
  } catch (error) {
    const message = errorMessage(error);
    log.error('Failed to manage caller skills', { error: message });
    return fail(message);
  }
}
