import { createHash, randomBytes } from 'node:crypto';
import { renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { feedbackPath } from '#shared/diagnostics/feedback-wire.ts';
import { eventually } from '#test/eventually.ts';
import { startServer } from '#test/http-servers.ts';
import { feedbackStaysHere } from './recipient.ts';
import { toFeedbackFailureResult } from './submission.ts';
import { createFeedbackComputer } from './test/feedback-computer.ts';

const day = 24 * 60 * 60_000;

it.each(['direct', 'legacy'] as const)(
  'delivers feedback once over the %s road, though connections break and the application restarts',
  async (chain) => {
    const computer = await createFeedbackComputer();
    const { backend } = computer;
    const archive = randomBytes(9 * 1024 * 1024);
    const submission = { ...computer.write(archive, ['png', 'jpg']), chain };
    const { requestId, zipPath } = submission;
    let isDown = true;
    const fetch: NetworkFetch = async (...request) => {
      if (isDown) throw new TypeError('fetch failed');
      return backend.fetch(...(request as Parameters<typeof globalThis.fetch>));
    };
    const first = computer.start(fetch);
    await first.enqueue(submission);
    rmSync(zipPath);
    await eventually(async () => (await first.getDeliveryItem(requestId))?.state).toBe(
      'waiting-network',
    );
    first.dispose();

    const second = computer.start(fetch);
    await second.resume('start');
    second.dispose();

    isDown = false;
    const base = `${feedbackPath}/${requestId}`;
    backend.faultInjector.arrange([
      { path: base, end: 'cut' },
      { path: `${base}/complete`, end: 'cut' },
    ]);
    const third = computer.start(fetch);
    await third.resume('start');
    await eventually(async () => (await third.getDeliveryItem(requestId))?.state).toBe('completed');
    const { url } = await third.waitForDelivery(requestId);

    const { pathname } = new URL(url!);
    const port = Object.values(backend.addressMap.hosts)[0];
    const page = await globalThis.fetch(`http://127.0.0.1:${port}${pathname}`);
    const text = await page.text();
    expect(text).toContain('The &#60;b&#62;list&#60;/b&#62; is empty');
    expect(text).toContain('Nobody else has received it');
    const stored = await globalThis.fetch(`http://127.0.0.1:${port}${pathname}/diagnose.zip`);
    const digest = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');
    expect(digest(new Uint8Array(await stored.arrayBuffer()))).toBe(digest(archive));
    const pieces = backend.faultInjector.received.filter(
      ({ path: target, query }) => target.endsWith('/diagnose.zip') && query.includes('offset'),
    );
    expect(pieces.map(({ query }) => query)).toEqual(['?offset=0', '?offset=8388608']);
    expect(await third.list()).toMatchObject([
      { requestId, state: 'completed', isLocalOnly: true },
    ]);
    await eventually(() => computer.listTasks()).toEqual([]);
    expect(computer.results.filter(({ is_final }) => is_final)).toEqual([
      { result: 'success', is_final: true, stage: 'delivery', attempt_no: expect.any(Number) },
    ]);
  },
);

it.each([
  ['keeps', false],
  ['loses', true],
])('waits for the named recipient while the service %s the feedback', async (_, isLost) => {
  const arrivals: { key: unknown; size: number }[] = [];
  const port = await startServer((request, response) => {
    let size = 0;
    request.on('data', (piece: Buffer) => (size += piece.length));
    request.on('end', () => {
      arrivals.push({ key: request.headers['idempotency-key'], size });
      if (isLost && arrivals.length === 1)
        rmSync(path.join(folder, 'feedback'), { recursive: true });
      response.writeHead(arrivals.length === 1 ? 503 : 201).end();
    });
  });
  const computer = await createFeedbackComputer();
  const folder = path.dirname(computer.backend.addressMapFile);
  const address = `NUVIKWORK_FEEDBACK_URL=http://127.0.0.1:${port}/feedback`;
  const staysHere = () =>
    feedbackStaysHere(computer.scope.endpoint, computer.backend.fetch as NetworkFetch);
  expect(await staysHere()).toBe(true);
  writeFileSync(path.join(folder, '.env'), address);
  expect(await staysHere()).toBe(false);
  const service = computer.start();
  const submission = computer.write('a'.repeat(1000));
  const { requestId } = submission;
  await service.enqueue(submission);
  expect((await service.waitForDelivery(requestId, 0)).state).not.toBe('completed');
  await eventually(async () => (await service.getDeliveryItem(requestId))?.state).toBe('completed');
  expect(await service.getDeliveryItem(requestId)).not.toHaveProperty('isLocalOnly');
  expect(arrivals).toHaveLength(2);
  expect(new Set(arrivals.map(({ key }) => key))).toEqual(new Set([requestId]));
  expect(arrivals[1]!.size).toBeGreaterThan(1000);
});

it('tells the user at once if the named recipient does not take the feedback', async () => {
  let status = 301;
  const port = await startServer((request, response) => {
    request.resume().on('end', () => response.writeHead(status, { location: '/new' }).end());
  });
  const computer = await createFeedbackComputer();
  const settings = path.join(path.dirname(computer.backend.addressMapFile), '.env');
  writeFileSync(settings, `NUVIKWORK_FEEDBACK_URL=http://127.0.0.1:${port}/old`);
  const service = computer.start();
  const submission = computer.write();
  const { requestId } = submission;
  await service.enqueue(submission);
  const readReason = async () => (await service.getDeliveryItem(requestId))?.attentionReason;
  await eventually(readReason).toBe('rejected');
  status = 201;
  await service.retry(requestId);
  expect((await service.waitForDelivery(requestId)).state).toBe('completed');
});

it('asks the user only about failures that do not pass, and sends again when told to', async () => {
  const computer = await createFeedbackComputer();
  const { backend, failures } = computer;
  const service = computer.start();
  const submit = async (fault?: { status: number; body?: unknown }) => {
    const submission = computer.write();
    const { requestId } = submission;
    if (fault) {
      const target = `${feedbackPath}/${requestId}`;
      backend.faultInjector.arrange([{ path: target, ...fault }]);
    }
    await service.enqueue(submission);
    const { state } = await service.waitForDelivery(requestId);
    await eventually(() => failures.length > 0 || state === 'completed').toBe(true);
    return { requestId, item: await service.getDeliveryItem(requestId) };
  };
  const refused = await submit({
    status: 422,
    body: { message: [' too ', '', 'old'], code: 'OLD' },
  });
  expect(refused.item).toMatchObject({
    state: 'needs-attention',
    attentionReason: 'rejected',
    canRetry: true,
  });
  expect(failures).toMatchObject([
    { kind: 'needs-attention', category: 'rejected', phase: 'initiate', error: { status: 422 } },
  ]);
  expect((failures[0]!.error as Error).message).toBe('too; old');
  expect(computer.results.at(-1)).toMatchObject({ is_final: false, error_code: 'OLD' });
  await service.retry(refused.requestId);
  expect((await service.waitForDelivery(refused.requestId)).state).toBe('completed');
  await service.retry(refused.requestId);

  failures.length = 0;
  const { requestId, item } = await submit({ status: 403 });
  expect(item).toMatchObject({ state: 'needs-attention', attentionReason: 'unauthorized' });
  await service.resume('network');
  expect((await service.getDeliveryItem(requestId))?.state).toBe('needs-attention');
  await service.resume('login');
  await eventually(async () => (await service.getDeliveryItem(requestId))?.state).toBe('completed');
});

it.each<[string, requestsOfAttempt: number, answer: () => Response]>([
  ['fails', 1, () => new Response('', { status: 503 })],
  ['answers with a page', 1, () => new Response('<html>')],
  ['answers without end', 1, () => new Response(new ReadableStream({ pull: writeZeros }))],
  ['loses all files', 3, () => Response.json({ state: 'uploading', files: [] })],
])('stops after many attempts if the service %s, and keeps the files', async (_, each, answer) => {
  const computer = await createFeedbackComputer();
  let requests = 0;
  const service = computer.start(async () => {
    requests += 1;
    return answer();
  });
  const submission = computer.write();
  const { requestId } = submission;
  await service.enqueue(submission);
  await eventually(async () => (await service.getDeliveryItem(requestId))?.state).toBe(
    'needs-attention',
  );
  expect(await service.getDeliveryItem(requestId)).toMatchObject({
    attentionReason: 'retry-limit',
    canRetry: true,
  });
  expect(requests).toBe(51 * each);
  expect(computer.listTasks()).toEqual([requestId]);
  expect(computer.results.at(-1)).toMatchObject({
    error_code: 'FEEDBACK_AUTOMATIC_RETRY_LIMIT',
    is_final: false,
  });
});

function writeZeros(controller: ReadableStreamDefaultController): void {
  controller.enqueue(new Uint8Array(100_000));
}

it('sends again though the clock is set back while feedback waits', async () => {
  const computer = await createFeedbackComputer();
  const { clock, failures, backend } = computer;
  const service = computer.start(async (...request) => {
    if (clock.offsetMs === 0) throw new TypeError('fetch failed');
    return backend.fetch(...(request as Parameters<typeof fetch>));
  }, 300);
  await service.enqueue(computer.write());
  await eventually(() => failures.length).toBe(1);
  clock.offsetMs = -day;
  await eventually(() => computer.results.at(-1)?.result).toBe('success');
  expect(await service.list()).toMatchObject([{ state: 'completed' }]);
});

it('keeps the files of feedback while the keyring is locked', async () => {
  const computer = await createFeedbackComputer();
  const first = computer.start(async () => {
    throw new TypeError('fetch failed');
  });
  const submission = computer.write();
  const { requestId } = submission;
  await first.enqueue(submission);
  await first.waitForDelivery(requestId);
  first.dispose();
  computer.clock.offsetMs = 2 * day;
  const isAvailable = vi.spyOn(computer.safeStorage, 'isEncryptionAvailable');
  isAvailable.mockReturnValue(false);
  await computer.start().resume('start');
  expect(computer.listTasks()).toEqual([requestId]);
  isAvailable.mockRestore();
  const service = computer.start();
  await service.resume('start');
  await eventually(async () => (await service.getDeliveryItem(requestId))?.state).toBe('completed');
});

it('leaves nothing behind if the disk is full, and goes on once there is space', async () => {
  const computer = await createFeedbackComputer();
  const save = vi.spyOn(computer.store, 'save');
  const full = Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
  save.mockRejectedValueOnce(full);
  const service = computer.start();
  const submission = computer.write();
  const { requestId } = submission;
  await expect(service.enqueue(submission)).rejects.toThrow('no space');
  expect(toFeedbackFailureResult(full)).toMatchObject({ success: false, code: 'DISK_FULL' });
  expect(computer.listTasks()).toEqual([]);
  const { zipPath } = await service.enqueue(submission);
  expect(path.basename(zipPath)).toBe('diagnose.zip');
  for (let attempt = 0; attempt < 6; attempt += 1) save.mockRejectedValueOnce(full);
  await eventually(async () => (await service.getDeliveryItem(requestId))?.state).toBe('completed');
});

it('refuses files that have changed since the feedback was saved', async () => {
  const computer = await createFeedbackComputer();
  const first = computer.start(async () => {
    throw new TypeError('fetch failed');
  });
  const submission = computer.write();
  const { requestId } = submission;
  const { zipPath } = await first.enqueue(submission);
  await first.waitForDelivery(requestId);
  first.dispose();
  writeFileSync(zipPath, 'another');
  const service = computer.start();
  await service.resume('start');
  await eventually(async () => (await service.getDeliveryItem(requestId))?.attentionReason).toBe(
    'files',
  );
  await expect(service.retry(requestId)).rejects.toThrow('此反馈当前无法重试。');
  await service.remove(requestId);
  expect(await service.list()).toEqual([]);
  expect(computer.listTasks()).toEqual([]);
});

it('keeps the feedback of one account from another, and delivers what was written before', async () => {
  const computer = await createFeedbackComputer();
  const { scope } = computer;
  let isDown = true;
  const service = computer.start(async (...request) => {
    if (isDown) throw new TypeError('fetch failed');
    return computer.backend.fetch(...(request as Parameters<typeof fetch>));
  });
  const own = computer.write();
  const anonymous = { ...computer.write(), accountScope: 'anonymous' };
  const { user_id: _user, ...initiate } = anonymous.initiate;
  await service.enqueue(own);
  await service.enqueue({ ...anonymous, initiate });
  scope.accountScope = 'bea';
  isDown = false;
  await expect(service.retry(own.requestId)).rejects.toThrow('未找到当前账号的反馈。');
  expect(await service.getDeliveryItem(own.requestId)).toBeUndefined();
  const changed = 'Feedback account changed';
  await expect(service.getRecordForDiagnostics(own.requestId, 'alex')).rejects.toThrow(changed);
  await expect(service.enqueue({ ...own, requestId: 'new' })).rejects.toThrow(changed);
  await service.resume('login');
  await eventually(async () => (await service.list()).map(({ state }) => state)).toEqual([
    'completed',
  ]);
  const [record] = await computer.store.load();
  expect(record).toMatchObject({ requestId: own.requestId, accountScope: 'alex' });
  expect(record).not.toHaveProperty('completedResult');
  scope.accountScope = 'alex';
  await service.resume('login');
  await eventually(async () => (await service.getDeliveryItem(own.requestId))?.state).toBe(
    'completed',
  );
});

it('gives feedback up after two weeks, unless only its confirmation was lost', async () => {
  const computer = await createFeedbackComputer();
  const { backend } = computer;
  const service = computer.start();
  const [lost, confirmed] = [computer.write(), computer.write()];
  const cut = { end: 'cut', times: 1000 } as const;
  backend.faultInjector.arrange([{ path: `${feedbackPath}/${lost.requestId}`, ...cut }]);
  let isConfirmed = false;
  const other = computer.start(async (...request) => {
    const answer = await backend.fetch(...(request as Parameters<typeof fetch>));
    const { pathname } = new URL(answer.url);
    isConfirmed ||= pathname.endsWith('/complete');
    if (isConfirmed) throw new TypeError('fetch failed');
    return answer;
  });
  await service.enqueue(lost);
  await service.waitForDelivery(lost.requestId);
  service.dispose();
  await other.enqueue(confirmed);
  await eventually(() => isConfirmed).toBe(true);
  other.dispose();
  computer.clock.offsetMs = 15 * day;
  const later = computer.start();
  await later.resume('start');
  await eventually(() => computer.listTasks()).toEqual([]);
  const describe = async (requestId: string) => {
    const { state, canRetry } = (await later.getDeliveryItem(requestId))!;
    return [state, canRetry];
  };
  expect(await describe(lost.requestId)).toEqual(['expired', false]);
  expect(await describe(confirmed.requestId)).toEqual(['completed', false]);
  computer.clock.offsetMs = 110 * day;
  await computer.start().resume('start');
  expect(await later.list()).toEqual([]);
});

it('shows and sends the records of an earlier release', async () => {
  const computer = await createFeedbackComputer();
  const { initiate, zipPath } = computer.write('old archive');
  const legacyZip = path.join(computer.directory, 'devizovev-diagnostic-2024-01-02T03-04-05.zip');
  renameSync(zipPath, legacyZip);
  const createdAt = new Date().toISOString();
  const facts = {
    file_size: statSync(legacyZip).size,
    file_sha256: createHash('sha256').update('old archive').digest('hex').toUpperCase(),
    img_urls: 'https://a.test/1.png,,https://a.test/2.png',
  };
  const old = { accountScope: 'alex', createdAt, zipPath: legacyZip };
  for (const [requestId, stage] of [
    ['waiting', 'UPLOADED'],
    ['done', 'COMPLETED'],
  ] as const) {
    const fields = { ...initiate, ...facts, request_id: requestId };
    await computer.store.save({ ...old, requestId, stage, initiate: fields });
  }
  const service = computer.start();
  await service.resume('start');
  const describe = async (id: string) => {
    const { state, attentionReason, canRetry } = (await service.getDeliveryItem(id))!;
    return [state, attentionReason, canRetry];
  };
  expect(await describe('waiting')).toEqual(['needs-attention', 'migration', true]);
  expect(await describe('done')).toEqual(['needs-attention', 'legacy-completed', false]);
  const record = await service.getRecordForDiagnostics('waiting', 'alex');
  expect(record?.imageURLs).toEqual(['https://a.test/1.png', 'https://a.test/2.png']);
  await service.retry('waiting');
  expect((await service.waitForDelivery('waiting')).state).toBe('completed');
});

it('copies a stored package for the user, but never over itself', async () => {
  const computer = await createFeedbackComputer();
  const service = computer.start(async () => {
    throw new TypeError('fetch failed');
  });
  const submission = computer.write();
  const { requestId } = submission;
  const { zipPath } = await service.enqueue(submission);
  const copy = (target: string, expectedDiagnosticId?: string) =>
    service.snapshotDiagnosticArchive(requestId, 'alex', target, { expectedDiagnosticId });
  const target = path.join(computer.directory, 'copy.zip');
  expect(await copy(target)).toEqual({ included: true, zipPath: target, size: 7 });
  await expect(copy(zipPath)).rejects.toThrow('cannot be overwritten');
  expect(await copy(target, 'other')).toMatchObject({ reason: 'diagnostic_association_mismatch' });
  expect(await service.snapshotDiagnosticArchive('unknown', 'alex', target)).toEqual({
    included: false,
    reason: 'original_unavailable',
  });
});
