import { getWorkspaceCwdByChatId } from '#main/lib/data/workspaces/chat-directories.ts';
import type {
  ProfileHookInvocation,
  ProfileHooks,
} from '#main/lib/permissions/hooks/profile-hooks.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import type { TurnConsumer } from '../turns/turn-extensions.ts';

type Observed = Extract<
  ProfileHookInvocation,
  { event: 'notification' | 'history.compacting' | 'history.compacted' }
>;
type WithoutSession<Invocation> = Invocation extends unknown
  ? Omit<Invocation, 'sessionId' | 'cwd'>
  : never;

/** Tells the organisation's hooks of events that they can observe but not change, whichever engine the turn runs on. */
export function createHookObserver(getHooks: () => Pick<ProfileHooks, 'run'>): TurnConsumer {
  // Each question that comes or is answered while others are open repeats the event.
  const waiting = new WeakSet<RunningTurn>();
  return {
    onEvent(turn, event) {
      if (event.type === 'message-metadata' && event.messageMetadata.isWaitingForUser === false) {
        waiting.delete(turn);
      }
      const observed = toInvocation(event);
      if (!observed || (observed.event === 'notification' && waiting.has(turn))) return;
      if (observed.event === 'notification') waiting.add(turn);
      const { chatId, subChatId, engineSessionId, signal } = turn;
      const sessionId = engineSessionId ?? subChatId;
      const cwd = getWorkspaceCwdByChatId(chatId) ?? '';
      getHooks()
        .run({ ...observed, sessionId, cwd }, { signal })
        // The turn has been stopped. Other failures are logged.
        .catch(() => {});
    },
  };
}

function toInvocation(event: SessionEvent): WithoutSession<Observed> | undefined {
  if (event.type === 'system-Compact' && event.state === 'input-streaming') {
    return { event: 'history.compacting' };
  }
  if (event.type === 'context-compaction-updated' && event.status === 'completed') {
    return { event: 'history.compacted' };
  }
  if (event.type === 'message-metadata' && event.messageMetadata.isWaitingForUser === true) {
    const message = 'The agent is waiting for an answer or an approval.';
    return { event: 'notification', notificationType: 'waiting_for_user', message };
  }
  return undefined;
}
