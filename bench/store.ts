import Database from '#platform/system/sqlite.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { closeDatabase, getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { listMessagePage } from '#main/lib/data/messages/history-pages.ts';
import { searchMessagesGlobal } from '#main/lib/data/messages/message-search.ts';
import {
  appendMessage,
  appendMessages,
  type NewMessage,
} from '#main/lib/data/messages/message-writes.ts';
import { indexPendingMessages } from '#main/lib/data/messages/search-index.ts';
import { testIdentityScope } from '#test/identity.ts';
import { openBenchDatabase, withBenchDatabase } from './database.ts';
import { median, medianTime, report, time } from './figures.ts';
import { Random } from './torture/random.ts';

// Compares the store with raw SQLite on a million messages, 100,000 of them in one conversation.

const total = 1_000_000;
const longConversation = 100_000;
const otherConversations = 2000;

const random = new Random(1);
const syllables = 'ka re po ti men sal for ter con in de pro lan mi ver qua est on al ba'.split(
  ' ',
);
const words = Array.from({ length: 30_000 }, () =>
  Array.from({ length: random.between(1, 4) }, () => random.pick(syllables)).join(''),
);
/** As in real text, a few words account for most occurrences. */
const word = () => words[Math.floor(words.length ** random.next())]!;
const character = () => String.fromCodePoint(0x4e00 + Math.floor(3000 ** random.next()));

function sentence(): string {
  return random.next() < 0.3
    ? Array.from({ length: random.between(10, 150) }, character).join('')
    : Array.from({ length: random.between(5, 80) }, word).join(' ');
}

let lastId = 0;
function newMessage(): NewMessage {
  lastId += 1;
  return {
    id: `message-${lastId}`,
    role: lastId % 2 ? 'user' : 'assistant',
    parts: [{ type: 'text', text: sentence() }],
  };
}

function createConversation(id: string) {
  const { identityKey } = testIdentityScope();
  const conversation = { chatId: id, subChatId: `${id}-1` };
  getDatabase().insert(chats).values({ id, name: id, identityKey }).run();
  getDatabase().insert(subChats).values({ id: conversation.subChatId, chatId: id }).run();
  return conversation;
}

function fill(): void {
  const long = createConversation('long');
  const others = Array.from({ length: otherConversations }, (_, index) =>
    createConversation(`chat-${index}`),
  );
  const append = (conversation: typeof long, count: number) =>
    appendMessages({ ...conversation, messages: Array.from({ length: count }, newMessage) });
  const rounds = 10;
  for (let round = 0; round < rounds; round += 1) {
    writeTransaction(() => {
      append(long, longConversation / rounds);
      for (const other of others) {
        append(other, (total - longConversation) / otherConversations / rounds);
      }
    });
    indexPendingMessages(Infinity);
  }
}

function measureOpening(file: string): void {
  const raw = medianTime(9, () => {
    const database = new Database(file);
    database.prepare('SELECT count(*) FROM chats').get();
    database.close();
  });
  const value = median(
    Array.from({ length: 9 }, () => {
      closeDatabase();
      return time(() => openBenchDatabase(file));
    }),
  );
  const baseline = { name: 'SQLite opens it and reads a table', value: raw };
  report({ name: '1,000,000 messages: open the database', value, unit: 'ms', aim: 50, baseline });
}

/** Measures appending with one commit per message. The store also indexes each one for search. */
function measureAppending(): void {
  const insert = getDatabase().$client.prepare(
    `INSERT INTO messages (id, message_id, chat_id, sub_chat_id, sequence, role, created_at,
       updated_at, metadata, searchable_text, parts)
     VALUES (?, ?, 'raw', 'raw-1', ?, ?, 1, 1, '{}', ?, ?)`,
  );
  createConversation('raw');
  const count = 10_000;
  let raw = 0;
  let store = 0;
  // Alternate between the two, so that load on the machine affects both alike.
  for (let done = 0; done < count; done += 250) {
    const messages = Array.from({ length: 250 }, newMessage);
    raw += time(() => {
      for (const [index, { id, role, parts }] of messages.entries()) {
        const text = parts[0]?.type === 'text' ? parts[0].text : '';
        insert.run(id, id, done + index, role, text, JSON.stringify(parts));
      }
    });
    indexPendingMessages(Infinity);
    store += time(() => {
      for (const message of messages) {
        appendMessage({ chatId: 'long', subChatId: 'long-1', message });
      }
      indexPendingMessages(Infinity);
    });
  }
  const baseline = { name: 'SQLite inserts the row, without index', value: (count / raw) * 1000 };
  report({
    name: '1,000,000 messages: append one more, found by a search',
    value: (count / store) * 1000,
    unit: '/s',
    aim: 0.3 * baseline.value,
    baseline,
  });
}

function measurePage(): void {
  const select = getDatabase().$client.prepare(
    `SELECT * FROM messages WHERE sub_chat_id = 'long-1' ORDER BY sequence DESC LIMIT 80`,
  );
  report({
    name: '1,000,000 messages: newest page of 100,000 in one task',
    value: medianTime(51, () => listMessagePage({ subChatId: 'long-1' })),
    unit: 'ms',
    aim: 10,
    baseline: { name: 'SQLite reads the 80 rows', value: medianTime(51, () => select.all()) },
  });
}

function measureSearch(): void {
  const match = getDatabase().$client.prepare(
    `SELECT rowid FROM messages_fts WHERE messages_fts MATCH ? ORDER BY rowid DESC LIMIT 2000`,
  );
  const searches = {
    'a frequent word': words[1]!,
    'a rare word': words[20_000]!,
    'two words': `${words[3]} ${words[7]}`,
    'two Chinese characters': '丁七',
  };
  for (const [name, query] of Object.entries(searches)) {
    report({
      name: `1,000,000 messages: search for ${name}`,
      value: medianTime(9, () => searchMessagesGlobal({ query, limit: 20 })),
      unit: 'ms',
      aim: 20,
      baseline: {
        name: 'its index names 2,000 rows',
        value: medianTime(9, () => match.all(query)),
      },
    });
  }
}

/** Measures reading history. Memory use must not grow with the length of the conversation. */
function measureReading(): void {
  const before = process.memoryUsage.rss();
  for (let place = longConversation; place > 0; place -= 80) {
    listMessagePage({ subChatId: 'long-1', beforeSequence: place });
  }
  const value = Math.max(0, process.memoryUsage.rss() - before) / 1e6;
  report({ name: '1,000,000 messages: memory to read 100,000 in pages', value, unit: 'MB' });
}

await withBenchDatabase((file) => {
  fill();
  measureOpening(file);
  measureAppending();
  measurePage();
  measureSearch();
  measureReading();
});
