import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { closeDatabase, getDatabase, initDatabase } from '#main/lib/data/db/database.ts';
import { openApplicationDatabase } from '#main/lib/data/db/open-database.ts';
import { listMessagesBySubChat } from '#main/lib/data/messages/history-pages.ts';
import { searchMessagesGlobal } from '#main/lib/data/messages/message-search.ts';
import {
  appendMessage,
  appendMessages,
  type NewMessage,
} from '#main/lib/data/messages/message-writes.ts';
import { indexPendingMessages } from '#main/lib/data/messages/search-index.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';

// The conversation store with a million messages, 100,000 of them in one chat. `node --import tsx
// bench/store.ts [messages]` prints what it measured beside what it must reach.

const total = Number(process.argv[2] ?? 1_000_000);
const longChat = total / 10;
const otherChats = 2000;
const migrations = path.resolve(import.meta.dirname, '../resources/migrations');

/** The same numbers in each run, even and without patterns. */
function randomNumbers(seed: number): () => number {
  return () => {
    seed = (seed + 0x6d2b79f5) | 0;
    let value = Math.imul(seed ^ (seed >>> 15), 1 | seed);
    value = (value + Math.imul(value ^ (value >>> 7), 61 | value)) ^ value;
    return ((value ^ (value >>> 14)) >>> 0) / 2 ** 32;
  };
}

const random = randomNumbers(1);
const between = (low: number, high: number) => low + Math.floor(random() * (high - low));
const syllables = 'ka re po ti men sal for ter con in de pro lan mi ver qua est on al ba'.split(
  ' ',
);
const words = Array.from({ length: 30_000 }, () =>
  Array.from({ length: between(1, 5) }, () => syllables[between(0, 20)]).join(''),
);
/** As in real texts, a few words make up most of them. */
const word = () => words[Math.floor(words.length ** random())]!;
const character = () => String.fromCodePoint(0x4e00 + Math.floor(3000 ** random()));

function sentence(): string {
  return random() < 0.3
    ? Array.from({ length: between(10, 150) }, character).join('')
    : Array.from({ length: between(5, 80) }, word).join(' ');
}

let lastId = 0;
function newMessage(text = sentence()): NewMessage {
  lastId += 1;
  return {
    id: `message-${lastId}`,
    role: lastId % 2 ? 'user' : 'assistant',
    parts: [{ type: 'text', text }],
  };
}

function createConversation(id: string): { chatId: string; subChatId: string } {
  const { identityKey } = testIdentityScope();
  getDatabase().insert(chats).values({ id, name: id, identityKey }).run();
  getDatabase()
    .insert(subChats)
    .values({ id: `${id}-1`, chatId: id })
    .run();
  return { chatId: id, subChatId: `${id}-1` };
}

function open(file: string): number {
  const start = performance.now();
  const { database } = openApplicationDatabase(file, migrations);
  const duration = performance.now() - start;
  initDatabase({ consume: () => database });
  return duration;
}

function median(count: number, measure: (index: number) => number): number {
  const values = Array.from({ length: count }, (_, index) => measure(index));
  return values.toSorted((a, b) => a - b)[Math.floor(count / 2)]!;
}

function timed(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

function fill(): void {
  const long = createConversation('long');
  const others = Array.from({ length: otherChats }, (_, index) =>
    createConversation(`chat-${index}`),
  );
  const append = (conversation: typeof long, count: number) =>
    appendMessages({
      ...conversation,
      messages: Array.from({ length: count }, () => newMessage()),
    });
  const rounds = 10;
  for (let round = 0; round < rounds; round += 1) {
    append(long, longChat / rounds);
    for (const other of others) append(other, (total - longChat) / otherChats / rounds);
    indexPendingMessages(Infinity);
  }
}

/**
 * Messages a second, each with a commit of its own: through the store, found by a search afterwards, and as
 * plain inserts of such rows into the same table.
 */
function compareAppends(run: number): { raw: number; store: number } {
  const insert = getDatabase().$client.prepare(
    `INSERT INTO messages (id, message_id, chat_id, sub_chat_id, sequence, role, created_at,
       updated_at, metadata, searchable_text, parts)
     VALUES (?, ?, 'raw', ?, ?, ?, 1, 1, '{}', ?, ?)`,
  );
  const { subChatId } = createConversation(`raw-${run}`);
  const times = { raw: 0, store: 0 };
  const count = 5000;
  // In turns, so that both see the same moods of the machine.
  for (let done = 0; done < count; done += 250) {
    const messages = Array.from({ length: 250 }, () => newMessage());
    times.raw += timed(() => {
      for (const [index, { id, role, parts }] of messages.entries()) {
        const text = parts[0]?.type === 'text' ? parts[0].text : '';
        insert.run(id, id, subChatId, done + index, role, text, JSON.stringify(parts));
      }
    });
    indexPendingMessages(Infinity);
    times.store += timed(() => {
      for (const message of messages) {
        appendMessage({ chatId: 'long', subChatId: 'long-1', message });
      }
      indexPendingMessages(Infinity);
    });
  }
  return { raw: (count / times.raw) * 1000, store: (count / times.store) * 1000 };
}

function report(name: string, value: number, unit: string, isGood: boolean): void {
  console.log(
    `${isGood ? 'ok  ' : 'MISS'} ${name}: ${value.toFixed(unit === 'ms' ? 1 : 2)} ${unit}`,
  );
  if (!isGood) process.exitCode = 1;
}

const folder = mkdtempSync(path.join(tmpdir(), 'nuvikwork-bench-'));
const file = path.join(folder, 'store.db');
try {
  writeFileSync(file, '');
  open(file);
  const filling = runWithTestIdentity(() => timed(fill));
  const size = Math.round(statSync(file).size / 1e6);
  console.log(
    `${total} messages, ${size} MB, written and indexed in ${Math.round(filling / 1000)} s`,
  );

  const opening = median(9, () => {
    closeDatabase();
    return open(file);
  });
  report('open', opening, 'ms', opening <= 50);

  runWithTestIdentity(() => {
    const ratio = median(3, (run) => {
      const { raw, store } = compareAppends(run);
      console.log(`     ${Math.round(store)} appends a second, ${Math.round(raw)} raw inserts`);
      return store / raw;
    });
    report('append with index', ratio, 'of a raw insert', ratio >= 0.3);

    const page = median(21, () => timed(() => listMessagesBySubChat({ subChatId: 'long-1' })));
    report('newest page of the longest chat', page, 'ms', page <= 10);

    const queries = [words[1]!, words[500]!, `${words[3]} ${words[7]!.slice(0, 4)}`, '丁', '丁七'];
    for (const query of queries) {
      const search = median(5, () =>
        timed(() => searchMessagesGlobal({ query, sessionNamespace: 'standard', limit: 20 })),
      );
      report(`search for "${query}"`, search, 'ms', search <= 100);
    }

    const memory = () => process.memoryUsage().rss / 1e6;
    const before = memory();
    for (let place = longChat; place > 0; place -= 80) {
      listMessagesBySubChat({ subChatId: 'long-1', beforeSequence: place });
    }
    const growth = memory() - before;
    report('growth while reading the longest chat', growth, 'MB', growth < 100);
  });
} finally {
  closeDatabase();
  rmSync(folder, { recursive: true });
}
