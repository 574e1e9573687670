import { writeSync } from 'node:fs';
import { runWithTestIdentity } from '#test/identity.ts';
import { initDatabase } from '../../db/database.ts';
import { connectDatabase } from '../../db/open-database.ts';
import { saveMessage } from '../message-writes.ts';
import { growingAnswer } from './growing-answer.ts';

// A child process that saves a growing answer until it is killed. It prints a line after each save.

const [file = '', chatId = '', subChatId = '', seed = ''] = process.argv.slice(2);
initDatabase({ consume: () => connectDatabase(file) });
runWithTestIdentity(() => {
  for (const parts of growingAnswer(Number(seed))) {
    saveMessage({ chatId, subChatId, message: { id: 'answer', role: 'assistant', parts } });
    writeSync(1, '\n');
  }
});
