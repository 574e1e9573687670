import { writeSync } from 'node:fs';
import { runWithTestIdentity } from '#test/identity.ts';
import { createChatAggregate } from '../../chats/create-chat.ts';
import { sessionDraftRepository } from '../../drafts/session-draft-repository.ts';
import { appendMessage, saveMessage } from '../../messages/message-writes.ts';
import { indexPendingMessages } from '../../messages/search-index.ts';
import { readSidebarLayout } from '../../sidebar/sidebar-layout.ts';
import { moveTask } from '../../sidebar/operations/sidebar-moves.ts';
import { TurnInputRepository } from '../../turn-inputs/turn-input-repository.ts';
import { initDatabase, writeTransaction } from '../database.ts';
import { connectDatabase } from '../open-database.ts';

// A child process for the crash test. It queues inputs, answers them and creates tasks until it is killed, and
// prints each input that it has accepted.

const [file = '', chatId = '', subChatId = ''] = process.argv.slice(2);
initDatabase({ consume: () => connectDatabase(file) });
const queue = new TurnInputRepository();

function submit(target: { chatId: string; subChatId: string }, userMessageId: string): void {
  queue.submit({
    params: { ...target, userMessageId, prompt: userMessageId, cwd: '', mode: 'agent' },
    requestDigest: userMessageId,
    source: 'desktop',
  });
}

function beginTask(userMessageId: string): void {
  const task = sessionDraftRepository.create('main');
  sessionDraftRepository.beginAttempt(task, {
    submissionId: userMessageId,
    requestHash: userMessageId,
  });
  writeTransaction(() => {
    createChatAggregate({ chat: { id: task.chatId }, subChat: { id: task.subChatId } });
    submit(task, userMessageId);
  });
  sessionDraftRepository.changeStatus(task.subChatId, ['creating'], 'created');
  const expectedRevision = readSidebarLayout().revision;
  moveTask({ taskId: task.chatId, container: { type: 'pinned' }, expectedRevision });
}

runWithTestIdentity(() => {
  for (let number = 0; ; number += 1) {
    const userMessageId = `input-${number}`;
    submit({ chatId, subChatId }, userMessageId);
    writeSync(1, `${userMessageId}\n`);
    if (number % 8 === 0) beginTask(`first-${number}`);
    // Skipping some answers keeps inputs waiting in the queue.
    if (number % 4 === 0) continue;
    const claimed = queue.claimNext(subChatId);
    if (!claimed) continue;
    writeTransaction(() => {
      const question = { id: claimed.id, role: 'user' as const, parts: [] };
      appendMessage({ chatId, subChatId, message: question });
      queue.markConsumed(claimed.id);
    });
    for (const answer of ['Well', 'Well, yes']) {
      const parts = [{ type: 'text' as const, text: answer }];
      const message = { id: `answer to ${claimed.id}`, role: 'assistant' as const, parts };
      saveMessage({ chatId, subChatId, message });
    }
    indexPendingMessages(1);
  }
});
