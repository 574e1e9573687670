import { appendFileSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { errorCode } from '#shared/errors.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { AppLogEntry } from './app-log-query.ts';
import { AppLogStore } from './app-log-store.ts';
import { AppLogWriter } from './app-log-writer.ts';

const march = Date.parse('2026-03-01T12:00:00Z');
const day = 86_400_000;

function setUp(options: ConstructorParameters<typeof AppLogStore>[1] = {}) {
  const root = temporaryDirectory();
  const clock = { now: march };
  const createStore = () => new AppLogStore(root, { now: () => clock.now, ...options });
  const store = createStore();
  const append = (message: string, change: Partial<AppLogEntry> = {}) =>
    store.append({
      appId: 'one',
      installationId: 'installation',
      source: 'main',
      origin: 'logger',
      level: 'info',
      timestamp: clock.now,
      message,
      fields: {},
      ...change,
    });
  const read = async (query: object = {}) =>
    (await store.read({ appId: 'one', ...query })).entries.map(({ message }) => message);
  const logs = path.join(root, 'one', 'logs');
  return { root, logs, clock, store, createStore, append, read };
}

test('entries are found by what they are, and read on from a cursor', async () => {
  const { store, append, read } = setUp();
  await append('first', { level: 'warn', fields: { data: { name: 'Ann' } } });
  await append('second', { level: 'error', source: 'service' });
  await append('third', { timestamp: march + 1 });
  await append('foreign', { appId: 'two' });
  expect(await read()).toEqual(['first', 'second', 'third']);
  expect(await read({ limit: 2 })).toEqual(['second', 'third']);
  expect(await read({ level: 'warn' })).toEqual(['first']);
  expect(await read({ source: 'service' })).toEqual(['second']);
  expect(await read({ query: 'ANN' })).toEqual(['first']);
  expect(await read({ from: march + 1 })).toEqual(['third']);
  let { cursor } = await store.read({ appId: 'one', cursor: '0.0.0', limit: 2 });
  expect(await read({ cursor })).toEqual(['third']);
  ({ cursor } = await store.read({ appId: 'one' }));
  expect(await read({ cursor })).toEqual([]);
  await append('fourth');
  expect(await read({ cursor })).toEqual(['fourth']);
});

test('a waiting read ends with the next entry of that application', async () => {
  const { store, append } = setUp();
  const waiting = store.read({ appId: 'one', waitMs: 30_000 });
  let isDone = false;
  void waiting.then(() => (isDone = true));
  await append('foreign', { appId: 'two' });
  expect(isDone).toBe(false);
  await append('own');
  expect((await waiting).entries).toMatchObject([{ message: 'own' }]);
  const controller = new AbortController();
  const aborted = store.read({ appId: 'three', waitMs: 30_000 }, controller.signal);
  controller.abort(new Error('enough'));
  await expect(aborted).rejects.toThrow('enough');
});

test('old and large logs make room, and a reader learns that something is missing', async () => {
  const limits = { maxFileBytes: 1000, maxAppBytes: 3000, retentionDays: 2 };
  const { logs, clock, store, append, read } = setUp(limits);
  await append('x'.repeat(600));
  const { cursor } = await store.read({ appId: 'one' });
  for (let index = 0; index < 5; index += 1) await append('x'.repeat(600));
  expect(readdirSync(logs).toSorted()).toEqual([
    '2026-03-01.3.jsonl',
    '2026-03-01.4.jsonl',
    '2026-03-01.5.jsonl',
  ]);
  expect(await store.read({ appId: 'one', cursor })).toMatchObject({ gap: true });
  clock.now += 2 * day;
  await store.cleanup();
  expect(await read()).toEqual([]);
  await append('new');
  expect(readdirSync(logs)).toEqual(['2026-03-03.0.jsonl']);
});

test('old logs are deleted although others are damaged, and files lie beside the applications', async () => {
  const { root, clock, store, append, read } = setUp();
  writeFileSync(path.join(root, 'content.db'), '');
  const damaged = path.join(root, 'damaged', 'logs');
  mkdirSync(damaged, { recursive: true });
  writeFileSync(path.join(damaged, '2026-02-30.0.jsonl'), '');
  await append('old');
  clock.now += 10 * day;
  await expect(store.cleanup()).rejects.toMatchObject({ code: 'APP_LOG_CORRUPT' });
  expect(await read()).toEqual([]);
});

test('a line that a crash has cut does not spoil the next one', async () => {
  const { logs, createStore, append, read } = setUp();
  await append('whole');
  appendFileSync(path.join(logs, '2026-03-01.0.jsonl'), '{"id":"cut');
  await createStore().append({
    ...({ appId: 'one', installationId: 'i', source: 'main', origin: 'logger' } as const),
    ...({ level: 'info', timestamp: march, message: 'next', fields: {} } as const),
  });
  expect(await read()).toEqual(['whole', 'next']);
});

test.each([
  ['2026-02-30.0.jsonl', 'APP_LOG_CORRUPT'],
  ['notes.txt', []],
  ['link', 'APP_LOG_UNAVAILABLE'],
])('a file "%s" among the logs gives %s', async (name, outcome) => {
  const { logs, read } = setUp();
  mkdirSync(logs, { recursive: true });
  if (name === 'link') symlinkSync('/etc/passwd', path.join(logs, '2026-03-01.0.jsonl'));
  else writeFileSync(path.join(logs, name), '');
  expect(await read().catch(errorCode)).toEqual(outcome);
});

test.each([
  {},
  { appId: '../two' },
  { appId: 'one', limit: 0 },
  { appId: 'one', limit: 201 },
  { appId: 'one', waitMs: 30_001 },
  { appId: 'one', from: 2, to: 1 },
  { appId: 'one', query: 'x'.repeat(501) },
  { appId: 'one', cursor: 'x' },
  { appId: 'one', other: 1 },
])('the query %j is refused', async (query) => {
  await expect(setUp().store.read(query)).rejects.toThrow('Invalid App log query');
});

test('an application cannot fill the queue without end', async () => {
  const { store } = setUp();
  const results = Array.from({ length: 513 }, () => store.enqueue('one', async () => 1));
  const [last] = await Promise.allSettled(results.slice(-1));
  expect(last).toMatchObject({ reason: { code: 'APP_LOG_UNAVAILABLE' } });
  expect(await Promise.all(results.slice(0, -1))).toHaveLength(512);
});

test('what a worker prints is stored without secrets', async () => {
  const { store, read } = setUp();
  const writer = new AppLogWriter(store);
  const identity = {
    workerId: 'w',
    appId: 'one',
    installationId: 'i',
    role: 'service',
    generation: 1,
    processInstanceId: 'p',
    pid: 7,
  } as const;
  await writer.writeOutput({ identity, stream: 'stderr', text: 'password=abc\n\nplain\n' });
  expect(await read({ source: 'process', level: 'warn' })).toEqual([
    'password=[REDACTED]',
    'plain',
  ]);
  await expect(writer.writeOutput({ stream: 'stdout', text: 'x' })).rejects.toThrow('exclusive');
});
