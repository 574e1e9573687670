import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { readHistory } from '#services/local-backend/sessions/history.ts';
import { SessionStore } from '#services/local-backend/sessions/session-store.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { delay } from '#shared/async/abort.ts';
import { median, report, time } from './figures.ts';
import { workOf } from './person.ts';

// Measures a background task of 10,000 events: answers in pieces of a few words, and calls of tools between them. Then
// measures how soon an agent begins to work, and what it costs while it waits for its user.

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

const backend = await startTestBackend({ agentFolder: path.resolve('dist/nuvik-code') });
backend.signIn();
const waitMs = 10_000;
const starts: number[] = [];
const tasks: string[] = [];
for (const key of ['one', 'two', 'three']) {
  const begun = performance.now();
  const prompt = [{ type: 'text' as const, text: 'ask me' }];
  const { session_id: id } = backend.sessions.create('local', key, { prompt });
  const task = backend.sessions.require('local', id);
  // The prompt itself is the first event.
  while (task.lastSeqId < 2) await delay(2);
  starts.push(performance.now() - begun);
  while (task.status !== 'action_required') await delay(10);
  tasks.push(id);
}
// Let the agents finish what they do after their start.
await delay(2000);
const workOfAgents = (): number =>
  readdirSync('/proc').reduce((sum, pid) => {
    try {
      const line = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
      return tasks.some((id) => line.includes(id)) ? sum + workOf(Number(pid)) : sum;
    } catch {
      return sum;
    }
  }, 0);
const before = workOfAgents();
await delay(waitMs);
const work = workOfAgents() - before;
await backend.close();

report({
  name: 'a background task: the first event of its agent',
  value: median(starts),
  unit: 'ms',
  aim: 1500,
});
report({
  name: 'a background task that waits for its user, of one core',
  value: (100 * work) / waitMs / tasks.length,
  unit: '%',
  aim: 0.1,
});
