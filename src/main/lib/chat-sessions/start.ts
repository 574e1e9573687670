import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { AsyncDispose, Dispose } from '#shared/async/disposable.ts';
import { getChatSessions } from './chat-sessions.ts';
import { removeIncompleteChats } from './lifecycle/chat-lifecycle.ts';

/** Runs the turns of the signed-in identity until disposed. */
export async function startChatSessions(): Promise<AsyncDispose> {
  return getChatSessions().start(getAuthManagerV2());
}

/** Removes, at each sign-in, the tasks whose fork or deletion was cut off by a crash. */
export function startChatCleanup(): Dispose {
  return removeIncompleteChats(getAuthManagerV2());
}
