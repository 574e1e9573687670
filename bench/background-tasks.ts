import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { readHistory } from '#services/local-backend/sessions/history.ts';
import { SessionStore } from '#services/local-backend/sessions/session-store.ts';
import { report, time } from './figures.ts';

// Measures a background task of 10,000 events: answers in pieces of a few words, and calls of tools between them.

const folder = mkdtempSync(path.join(tmpdir(), 'nuvikwork-bench-'));
const store = new SessionStore({ folder });
const session = store.create({ identityId: 'local', creationKey: 'first', name: 'Report' });
session.append({ id: 'first', method: 'session/prompt', params: { prompt: [] } });

const chunk = (index: number) => ({
  sessionUpdate: 'agent_message_chunk',
  content: { type: 'text', text: 'a few words ' },
  _meta: { target_event_id: `message-${Math.floor(index / 50)}`, chunk_index: index % 50 },
});
const call = (index: number) => ({
  sessionUpdate: 'tool_call',
  toolCallId: `call-${index}`,
  title: 'Bash',
  rawInput: { command: 'npm test -- --reporter=dot '.repeat(4) },
});
const total = 10_000;
const appendMs = time(() => {
  for (let index = 1; index < total; index += 1) {
    const update = index % 50 === 0 ? call(index) : chunk(index);
    session.append({ method: 'session/update', params: { update } });
  }
});

const file = path.join(folder, 'sessions', session.record.id, 'events.jsonl');
const parseMs = time(() =>
  readFileSync(file, 'utf8')
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line) as unknown),
);
// The first time counts, because users open a task once.
const openMs = time(() => {
  const [opened] = new SessionStore({ folder }).list();
  JSON.stringify(readHistory(opened!.log, 0, total));
});
rmSync(folder, { recursive: true });

report({
  name: 'a background task of 10,000 events: open it',
  value: openMs,
  unit: 'ms',
  aim: 200,
  baseline: { name: 'parsing its file', value: parseMs },
});
report({
  name: 'a background task: store an event',
  value: (total / appendMs) * 1000,
  unit: '/s',
});
