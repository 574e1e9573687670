import { writeSync } from 'node:fs';
import { runWithTestIdentity } from '#test/identity.ts';
import { appendMessage, saveMessage } from '../../messages/message-writes.ts';
import { indexPendingMessages } from '../../messages/search-index.ts';
import { TurnInputRepository } from '../../turn-inputs/turn-input-repository.ts';
import { initDatabase, writeTransaction } from '../database.ts';
import { connectDatabase } from '../open-database.ts';

// Works like a busy conversation and says which inputs it has accepted, until it is killed.

const [file = '', chatId = '', subChatId = ''] = process.argv.slice(2);
initDatabase({ consume: () => connectDatabase(file) });
const queue = new TurnInputRepository();

runWithTestIdentity(() => {
  for (let number = 0; ; number += 1) {
    const userMessageId = `input-${number}`;
    const text = `question ${number}`;
    queue.submit({
      params: { chatId, subChatId, userMessageId, prompt: text, cwd: '', mode: 'agent' },
      requestDigest: userMessageId,
      source: 'desktop',
    });
    writeSync(1, `${userMessageId}\n`);
    // The queue is always a few inputs ahead of the answers.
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
