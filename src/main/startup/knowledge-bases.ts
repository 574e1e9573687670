import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import type { MentionHook } from '#main/lib/chat-sessions/environment/turn-prepare.ts';
import {
  buildKbMentionForceReminder,
  findMentionedNotebooks,
} from '#main/lib/knowledge-bases/mention-reminder.ts';
import { startKnowledgeBases } from '#main/lib/knowledge-bases/start.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';

/** Starts the knowledge bases, and tells turns to search those that their message mentions. */
export function startLinkedKnowledgeBases(): Dispose {
  const disposals = [
    startKnowledgeBases(),
    getChatSessions().extensions.mentionHooks.register(remindOfMentionedNotebooks),
  ];
  return () => disposeAll(disposals);
}

const remindOfMentionedNotebooks: MentionHook = async ({ parts }) => {
  const reminderText = buildKbMentionForceReminder(findMentionedNotebooks(parts));
  return reminderText === null ? {} : { reminderText };
};
