import { randomBytes } from 'node:crypto';
import {
  appendFileSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { startOtlpCollector } from '#test/otlp-collector.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createSpan } from '../traces/spans.ts';
import { type JournalOptions, spanRef } from '../traces/types.ts';
import { type DiagnosticExportError, DiagnosticOtlpExporter } from './exporter.ts';
import { toResource } from './export-form.ts';
import { createDiagnosticJournal, type DiagnosticJournal } from './journal.ts';

const traceId = 'a'.repeat(32);
const rootId = 'b'.repeat(16);
const none = new Set<string>();

function createTestSpan(facts: Partial<Parameters<typeof createSpan>[0]> = {}): ReadableSpan {
  return createSpan({
    name: 'agent.tool',
    traceId,
    spanId: randomBytes(8).toString('hex'),
    parentSpanId: rootId,
    scope: 'engine',
    attributes: { 'nk.turn.id': 'turn' },
    status: { code: 1 },
    startTime: [1_700_000_000, 0],
    endTime: [1_700_000_001, 0],
    resource: toResource({ 'service.version': '1.0.0', 'host.name': 'laptop' }),
    ...facts,
  });
}

function openJournal(directory: string, options: Partial<JournalOptions> = {}): DiagnosticJournal {
  return createDiagnosticJournal({ scope: 'scope', directory, isActive: () => true, ...options });
}

const scopeDirectory = (directory: string): string => path.join(directory, sha256Hex('scope'));
const inScope = (directory: string, name: string): string =>
  path.join(scopeDirectory(directory), name);

/** Journals a span of a finished turn, so that it may be delivered. */
async function journalSpan(journal: DiagnosticJournal, span = createTestSpan()): Promise<string> {
  await journal.registerRoot(traceId, rootId, 'conversation', 'turn');
  const { ref } = await journal.append(span, {}, false);
  await journal.project(span);
  await journal.mark([ref], 'pending');
  await journal.endRoot(traceId);
  return ref;
}

const sleepUntil = (time: number): void => {
  vi.useFakeTimers({ toFake: ['Date'], now: time });
};

const passTime = (milliseconds: number): void => sleepUntil(Date.now() + milliseconds);

afterEach(() => {
  vi.useRealTimers();
});

describe('the journal on disk', () => {
  it('delivers after a restart what was not delivered before, once', async () => {
    const directory = temporaryDirectory();
    const first = openJournal(directory);
    await first.prepareStorage();
    const span = createTestSpan({
      attributes: { 'nk.turn.id': 'turn', 'nk.unknown': 'private', 'nk.error.code': 'E1' },
    });
    const ref = await journalSpan(first, span);
    const unconnected = await first.append(createTestSpan(), {}, false);
    expect(unconnected).toMatchObject({ conflict: false, persisted: true });
    expect(await first.append(span, {}, false)).toMatchObject({ ref, conflict: true });
    first.close();

    const journal = openJournal(directory);
    expect(journal.nextPendingAt(none)).toBe(0);
    await journal.prepareStorage();
    expect(await journal.readDue(new Set([traceId]), 10)).toEqual([]);
    const due = await journal.readDue(none, 10);
    expect(due.map(spanRef)).toEqual([ref]);

    const collector = await startOtlpCollector();
    const exporter = new DiagnosticOtlpExporter({
      url: `${collector.url}/v1/traces`,
      getHeaders: async () => ({}),
      fetch,
      timeoutMs: 5000,
      journal,
    });
    const code = await new Promise((resolve) => {
      exporter.export(due, (result) => resolve(result.code));
    });
    expect({ code, refusals: collector.refusals }).toEqual({ code: 0, refusals: [] });
    expect(collector.spans).toMatchObject([
      {
        name: 'agent.tool',
        parentSpanId: rootId,
        attributes: {
          'nk.turn.id': 'turn',
          'nk.error.code': 'E1',
          'nk.diagnostic.record_ref': ref,
        },
      },
    ]);
    expect(collector.spans[0]?.attributes).not.toHaveProperty('nk.unknown');
    expect(await journal.readDue(none, 10)).toEqual([]);
    expect(journal.nextPendingAt(none)).toBeUndefined();
    expect(statSync(inScope(directory, `${ref}.json`)).mode & 0o077).toBe(0);
  });

  it('goes on after a crash in the middle of a write', async () => {
    const directory = temporaryDirectory();
    const first = openJournal(directory);
    const ref = await journalSpan(first);
    first.close();
    appendFileSync(inScope(directory, 'index.log'), '{"op":"entry_pat');

    const second = openJournal(directory);
    await second.registerRoot('c'.repeat(32), rootId, 'next', 'turn');
    await second.registerRoot('d'.repeat(32), rootId, 'last', 'turn');
    second.close();

    const third = openJournal(directory);
    expect((await third.readDue(none, 10)).map(spanRef)).toEqual([ref]);
    expect(await third.readSession('next')).toBeDefined();
  });

  it('does not apply a log again that the snapshot contains', async () => {
    const directory = temporaryDirectory();
    const first = openJournal(directory);
    const ref = await journalSpan(first);
    const log = readFileSync(inScope(directory, 'index.log'));
    await first.reserveAttempts([ref], () => false);
    await first.completeAttempt([ref], { delivery: 'collector_accepted' });
    expect(existsSync(inScope(directory, 'index.log'))).toBe(false);
    first.close();

    // The application crashed before it could remove the log.
    const snapshot = JSON.parse(readFileSync(inScope(directory, 'index.json'), 'utf8')) as object;
    const logCheckpoint = { bytes: log.length, sha256: sha256Hex(log) };
    writeFileSync(inScope(directory, 'index.json'), JSON.stringify({ ...snapshot, logCheckpoint }));
    writeFileSync(inScope(directory, 'index.log'), log);
    expect(await openJournal(directory).readDue(none, 10)).toEqual([]);
  });

  it.each([
    ['a damaged line', 'index.log', 'damage\n{"op":"root_remove"}\n'],
    ['no JSON', 'index.json', '{'],
    [
      'a malformed reference',
      'index.json',
      JSON.stringify({
        version: 1,
        scope: sha256Hex('scope'),
        entries: [{ ref: `${'A'.repeat(32)}-${rootId}` }],
        roots: {},
      }),
    ],
  ])(
    'reports an index with %s and begins anew at the next preparation',
    async (_what, name, text) => {
      const directory = temporaryDirectory();
      mkdirSync(scopeDirectory(directory));
      writeFileSync(inScope(directory, name), text);
      const journal = openJournal(directory);
      await expect(journal.prepareStorage()).rejects.toThrow('diagnostic_index_invalid');
      await journal.prepareStorage();
      expect(await journalSpan(journal)).toMatch(/^a{32}-/);
    },
  );

  it('delivers what is left beside damaged files', async () => {
    const directory = temporaryDirectory();
    const journal = openJournal(directory);
    const refs = [];
    for (let count = 0; count < 3; count += 1) refs.push(await journalSpan(journal));
    const [damaged = '', foreign = '', whole = ''] = refs;
    const damage = JSON.stringify({ version: 1, form: 'export', attributes: {} });
    writeFileSync(inScope(directory, `${damaged}.json`), damage);
    copyFileSync(inScope(directory, `${whole}.json`), inScope(directory, `${foreign}.json`));
    expect((await journal.readDue(none, 10)).map(spanRef)).toEqual([whole]);
    expect(await journal.selectDelivery(refs)).toEqual({
      ready: [whole],
      stopped: [damaged, foreign],
    });
  });

  it('ends the turns that a crash has interrupted', async () => {
    const directory = temporaryDirectory();
    const first = openJournal(directory);
    await first.registerRoot(traceId, rootId, 'conversation', 'turn');
    first.close();
    for (let start = 0; start < 2; start += 1) {
      const journal = openJournal(directory);
      await journal.prepareStorage();
      expect(await journal.readSession('conversation')).toMatchObject({
        traces: [{ ended: true, gaps: ['completeness_unverified', 'host_restart_unflushed'] }],
      });
      journal.close();
    }
  });

  it('removes what a crash has left, but nothing that may still be in use', async () => {
    const directory = temporaryDirectory();
    mkdirSync(scopeDirectory(directory));
    const temporary = 'index.json.00000000-0000-0000-0000-000000000000.tmp';
    const orphan = `${traceId}-${rootId}.json`;
    const fresh = `${traceId}-${'c'.repeat(16)}.json`;
    for (const name of [temporary, orphan, fresh, 'notes.json']) {
      writeFileSync(inScope(directory, name), '');
      if (name !== fresh) utimesSync(inScope(directory, name), 0, 0);
    }
    await openJournal(directory).prepareStorage();
    expect(readdirSync(scopeDirectory(directory)).toSorted()).toEqual(
      [fresh, 'notes.json', 'CACHEDIR.TAG'].toSorted(),
    );
  });

  it('removes old scopes, and spans that have been kept long enough', async () => {
    const directory = temporaryDirectory();
    const old = path.join(directory, 'd'.repeat(64));
    mkdirSync(old);
    const journal = openJournal(directory, { limits: { retentionMs: 1000 } });
    const ref = await journalSpan(journal);
    passTime(5000);
    await journal.prepareStorage();
    expect(existsSync(old)).toBe(false);
    expect(existsSync(inScope(directory, `${ref}.json`))).toBe(false);
    expect(await journal.readSession('conversation')).toBeUndefined();
  });

  it('keeps room for failures when the disk budget is used up', async () => {
    const limits = { maxBytes: 20_000, exceptionReserveBytes: 5000 };
    const journal = openJournal(temporaryDirectory(), { limits });
    await journal.registerRoot(traceId, rootId, 'conversation', 'turn');
    const append = (anomaly: boolean) => journal.append(createTestSpan(), {}, anomaly);
    const fill = async (): Promise<void> => {
      for (;;) await append(false);
    };
    await expect(fill()).rejects.toThrow('diagnostic_quota_exceeded');
    expect(await append(true)).toMatchObject({ persisted: true });
  });

  it('writes nothing once another scope is current', async () => {
    let isActive = true;
    const directory = temporaryDirectory();
    const journal = openJournal(directory, { isActive: () => isActive });
    await journal.registerRoot(traceId, rootId, 'conversation', 'turn');
    const writing = journal.append(createTestSpan(), {}, false);
    isActive = false;
    await expect(writing).rejects.toThrow('diagnostic_scope_inactive');
    expect(journal.nextPendingAt(none)).toBeUndefined();
    expect(readdirSync(scopeDirectory(directory)).toSorted()).toEqual([
      'CACHEDIR.TAG',
      'index.log',
    ]);
  });
});

describe('attempts', () => {
  it('reserves a span for one attempt, and gives up after the last one', async () => {
    const retry = { maxAttempts: 2, initialDelayMs: 1000 };
    const journal = openJournal(temporaryDirectory(), { retry });
    const ref = await journalSpan(journal);
    const reserve = () => journal.reserveAttempts([ref], () => false);
    await expect(journal.reserveAttempts([ref], () => true)).rejects.toThrow(
      'diagnostic_delivery_cancelled',
    );
    sleepUntil(Date.now());
    expect(await reserve()).toMatchObject({ ready: [ref], stopped: [] });
    // The result of the first attempt never arrives.
    passTime(4999);
    expect(await reserve()).toMatchObject({ ready: [], stopped: [] });
    passTime(1);
    expect(await reserve()).toMatchObject({ ready: [ref] });
    await journal.completeAttempt([ref], { delivery: 'retryable' });
    passTime(60_000);
    expect(await reserve()).toMatchObject({ ready: [], stopped: [ref] });
    expect(journal.nextPendingAt(none)).toBeUndefined();
    expect(await journal.reserveAttempts(['unknown', 'sent'], () => false, ['sent'])).toMatchObject(
      {
        ready: ['sent'],
        stopped: ['unknown'],
      },
    );
  });

  it('changes nothing about a span that is settled', async () => {
    const journal = openJournal(temporaryDirectory());
    const ref = await journalSpan(journal);
    await journal.completeAttempt([ref], { delivery: 'retryable', retryAfterMs: 0 });
    await journal.mark([ref], 'pending');
    const read = async () => JSON.stringify(await journal.readSession('conversation'));
    expect(await read()).toContain('"delivery":"retryable"');
    await journal.mark([ref], 'collector_accepted');
    await journal.mark([ref], 'rejected');
    await journal.completeAttempt([ref], { delivery: 'retryable' });
    expect(await read()).toContain('"delivery":"collector_accepted"');
  });
});

describe('the journal in memory', () => {
  const openInMemory = async (limits: { maxBytes: number; maxTraceBytes: number }) => {
    const directory = temporaryDirectory();
    // Somebody has the files written elsewhere.
    symlinkSync(temporaryDirectory(), scopeDirectory(directory));
    const onUnavailable = vi.fn<(reason: string) => void>();
    const journal = openJournal(directory, { memoryFallback: { ...limits, onUnavailable } });
    await journal.prepareStorage();
    expect(onUnavailable).toHaveBeenCalledExactlyOnceWith('secure_storage_unavailable');
    expect(readdirSync(scopeDirectory(directory))).toEqual([]);
    return journal;
  };

  it('delivers from memory where nothing can be stored safely', async () => {
    const journal = await openInMemory({ maxBytes: 100_000, maxTraceBytes: 50_000 });
    const ref = await journalSpan(journal);
    const [span] = await journal.readDue(none, 10);
    expect(spanRef(span!)).toBe(ref);
    expect(journal.exportSpan(span!).attributes['nk.telemetry.reasons']).toEqual([
      'secure_storage_unavailable',
      'local_retention_unavailable',
    ]);
    await journal.completeAttempt([ref], { delivery: 'collector_accepted' });
    expect(await journal.readDue(none, 10)).toEqual([]);
  });

  it('keeps the last quarter for failures, and forgets finished traces first', async () => {
    const journal = await openInMemory({ maxBytes: 10 * 1024, maxTraceBytes: 10 * 1024 });
    await journal.registerRoot(traceId, rootId, 'conversation', 'turn');
    const append = (anomaly: boolean) => journal.append(createTestSpan(), {}, anomaly);
    for (let count = 0; count < 7; count += 1) await append(false);
    await expect(append(false)).rejects.toThrow('diagnostic_queue_limit');
    for (let count = 0; count < 3; count += 1) await append(true);
    await expect(append(true)).rejects.toThrow('diagnostic_queue_limit');

    await journal.endRoot(traceId);
    passTime(24 * 60 * 60 * 1000);
    const next = 'c'.repeat(32);
    await journal.registerRoot(next, rootId, 'conversation', 'next');
    const added = await journal.append(createTestSpan({ traceId: next }), {}, false);
    expect(added).toMatchObject({ conflict: false, persisted: false });
  });
});

describe('the exporter', () => {
  const setUp = async (
    options: Partial<ConstructorParameters<typeof DiagnosticOtlpExporter>[0]> = {},
  ) => {
    const collector = await startOtlpCollector();
    const exporter = new DiagnosticOtlpExporter({
      url: `${collector.url}/v1/traces`,
      getHeaders: async () => ({ 'x-account': 'user' }),
      fetch,
      timeoutMs: 5000,
      random: () => 0.5,
      ...options,
    });
    const send = (...spans: ReadableSpan[]) =>
      new Promise<DiagnosticExportError | undefined>((resolve) => {
        exporter.export(spans.length > 0 ? spans : [createTestSpan()], ({ error }) =>
          resolve(error as DiagnosticExportError | undefined),
        );
      });
    return { collector, exporter, send };
  };

  it('sends known names and attributes, and no secrets', async () => {
    const { collector, send } = await setUp();
    const content = JSON.stringify([{ role: 'user', content: 'password=Tr0ub4dor&3 helps' }]);
    const event = { name: 'exception', time: [1, 0] as [number, number] };
    const error = await send(
      { ...createTestSpan({ name: 'agent.turn' }), events: [event] },
      createTestSpan({ name: 'read /home/user', status: { code: 2, message: '/home/user' } }),
      createTestSpan({ name: 'agent.llm', attributes: { 'gen_ai.input.messages': content } }),
    );
    expect({ error, refusals: collector.refusals }).toEqual({ refusals: [] });
    expect(collector.spans).toMatchObject([
      { name: 'agent.turn', scope: 'nuvikwork.desktop.agent' },
      { name: 'agent.operation', statusCode: 2 },
      { name: 'agent.llm' },
    ]);
    const [{ headers, body } = {}] = collector.received;
    expect(headers).toMatchObject({ 'x-account': 'user' });
    expect(body).toMatchObject({ resourceSpans: [{}, {}, {}] });
    expect(JSON.stringify(body)).toContain('nuvikwork-desktop-agent');
    expect(JSON.stringify(body)).not.toMatch(/exception|laptop|Tr0ub4dor|\/home\/user/);
  });

  it('leaves a failing collector alone, and asks it again with one request', async () => {
    const retry = {
      initialDelayMs: 1000,
      maxDelayMs: 300_000,
      failureThreshold: 3,
      cooldownMs: 60_000,
    };
    const { collector, exporter, send } = await setUp({ retry });
    sleepUntil(Date.now());
    collector.failure = { status: 503 };
    // Requests that were under way together fail together.
    expect(await Promise.all([send(), send()])).toMatchObject([
      { code: 'http_503', attempted: true },
      { code: 'http_503', attempted: true },
    ]);
    expect(exporter.retryDelayMs()).toBe(1000);
    expect(await send()).toMatchObject({ code: 'endpoint_cooldown', attempted: false });

    passTime(1000);
    collector.failure = { status: 429, headers: { 'retry-after': '30' } };
    expect(await Promise.all([send(), send()])).toMatchObject([
      { code: 'http_429' },
      { code: 'endpoint_cooldown', attempted: false },
    ]);
    expect(exporter.retryDelayMs()).toBe(30_000);

    passTime(30_000);
    collector.failure = { status: 500 };
    await send();
    expect(exporter.retryDelayMs()).toBe(60_000);

    passTime(60_000);
    collector.failure = undefined;
    expect(await send()).toBeUndefined();
    expect(await Promise.all([send(), send()])).toEqual([undefined, undefined]);
  });

  it('stays within its longest delay, however often the collector fails', async () => {
    const { exporter } = await setUp({ random: () => 0.999, retry: { maxDelayMs: 300_000 } });
    sleepUntil(Date.now());
    for (let failure = 0; failure < 40; failure += 1) exporter.failed(failure, { attempted: true });
    expect(exporter.retryDelayMs()).toBe(300_000);
    exporter.failed(40, { attempted: false, retryAfterMs: 900_000 });
    exporter.failed(39, { attempted: true, retryAfterMs: 900_000 });
    expect(exporter.retryDelayMs()).toBe(300_000);
  });

  it('does not repeat what the collector refuses', async () => {
    const journal = openJournal(temporaryDirectory());
    const { collector, exporter, send } = await setUp({ journal });
    const span = createTestSpan();
    const ref = await journalSpan(journal, span);
    collector.failure = { status: 400 };
    expect(await send(span)).toMatchObject({ kind: 'rejected', code: 'http_400' });
    expect(exporter.retryDelayMs()).toBe(0);
    expect(await journal.selectDelivery([ref])).toEqual({ ready: [], stopped: [ref] });
  });

  it.each([
    ['no network', () => Promise.reject(new Error('offline')), 'network_error'],
    ['no answer', () => new Promise<Response>(() => {}), 'http_timeout'],
    ['a busy collector', async () => new Response(null, { status: 503 }), 'http_503'],
    ['a sign-in page', async () => new Response(null, { status: 302 }), 'http_302'],
  ])('keeps what it could not send because of %s', async (_obstacle, answer, code) => {
    const journal = openJournal(temporaryDirectory());
    let isReachable = false;
    const { collector, send } = await setUp({
      journal,
      timeoutMs: 500,
      fetch: (...request) => (isReachable ? fetch(...request) : answer()),
    });
    const span = createTestSpan();
    await journalSpan(journal, span);
    sleepUntil(Date.now());
    for (let attempt = 0; attempt < 4; attempt += 1) {
      expect(await send(span)).toMatchObject({ code });
      passTime(10 * 60 * 1000);
    }
    isReachable = true;
    expect(await send(...(await journal.readDue(none, 10)))).toBeUndefined();
    expect(collector.spans).toHaveLength(1);
  });

  it('does not repeat what a collector has taken whose answer does not end', async () => {
    const { send } = await setUp({
      timeoutMs: 100,
      fetch: async () => new Response(new ReadableStream()),
    });
    expect(await send()).toBeUndefined();
  });

  it('asks for its headers once, with a time limit, and sends at most eight requests', async () => {
    const getHeaders = vi.fn<() => Promise<Record<string, string>>>(() => new Promise(() => {}));
    const { collector, exporter, send } = await setUp({ getHeaders, timeoutMs: 100 });
    const sending = Array.from({ length: 9 }, () => send());
    expect(await sending.at(-1)).toMatchObject({
      code: 'export_queue_limit',
      retryAfterMs: 2000,
      attempted: false,
    });
    expect(await sending[0]).toMatchObject({ code: 'authentication_timeout', attempted: false });
    await Promise.all(sending);
    expect(getHeaders).toHaveBeenCalledOnce();
    expect(exporter.retryDelayMs()).toBe(0);
    await exporter.shutdown();
    expect(await send()).toMatchObject({ code: 'export_queue_limit' });
    expect(collector.received).toEqual([]);
  });
});
