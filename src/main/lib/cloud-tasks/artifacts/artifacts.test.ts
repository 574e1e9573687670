import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { CloudScopeSnapshot } from '../connection/cloud-context.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { acquireSlot, type ArtifactTransfer, transferError } from './artifact-transfer.ts';
import { mapOfficeError, officeRequestWithRetry } from './office-preview.ts';
import {
  type ArtifactTransport,
  type RemoteArtifact,
  RemoteTaskArtifactService,
} from './remote-task-artifact-service.ts';
import { RemoteArtifactTransferRepository } from './transfer-repository.ts';

const scope = { runtimeId: 'runtime', generation: 1 };
const artifact: RemoteArtifact = {
  deviceId: 'laptop',
  taskId: 'task',
  uri: 'dovri-artifact://task/report.txt',
  name: 'a/b:report.txt',
  revision: '1',
};

function failure(status: number, detail: object = {}, headers = {}): ApiHttpError {
  return new ApiHttpError({ status, headers: new Headers(headers), data: { detail } });
}

/** Plays the cloud and the other computer, which upload a file in two steps. */
function createTransport(content = 'result') {
  const transfers = new Map<string, ArtifactTransfer>();
  const started: string[] = [];
  const transport = {
    start: vi.fn<ArtifactTransport['start']>(async (_lease, _artifact, key) => {
      started.push(key);
      const transfer = { id: `t${started.length}`, state: 'PENDING' } as const;
      transfers.set(transfer.id, transfer);
      return transfer;
    }),
    find: vi.fn<ArtifactTransport['find']>(async (_lease, id) => {
      const known = transfers.get(id);
      if (known?.state === 'PENDING') {
        const ready = { size: content.length, sha256: sha256Hex(content) };
        transfers.set(id, { id, state: 'READY', content: ready });
      }
      return known;
    }),
    open: vi.fn<ArtifactTransport['open']>(async () => new Response(content)),
    previewOffice: vi.fn<ArtifactTransport['previewOffice']>(async () => 'https://preview.example'),
  };
  return { started, transfers, transport };
}

function createService(
  transport: ArtifactTransport,
  options: Partial<ConstructorParameters<typeof RemoteTaskArtifactService>[0]> = {},
) {
  const current: CloudScopeSnapshot = { ready: true, scope };
  const service = new RemoteTaskArtifactService({
    context: {
      acquireCredential: async () => ({
        kind: 'ready',
        lease: { token: 'token', identityKey: 'identity', scope },
      }),
      getScopeSnapshot: () => current,
      isCurrent: () => true,
      subscribeContext: () => () => {},
    },
    transport,
    chooseFile: async () => null,
    pollMs: 1,
    ...options,
  });
  onTestFinished(() => service.dispose());
  return service;
}

describe('files of other computers', () => {
  test('replace the file that the user has chosen, and a restart goes on with the same transfer', async () => {
    const folder = temporaryDirectory();
    const records = path.join(folder, 'records');
    const target = path.join(folder, 'report.txt');
    writeFileSync(target, 'mine');
    const names: string[] = [];
    const { started, transfers, transport } = createTransport();
    const save = () =>
      createService(transport, {
        repository: new RemoteArtifactTransferRepository(records),
        async chooseFile(_owner, name) {
          names.push(name);
          return target;
        },
      }).save('1', scope, artifact);
    expect(await save()).toEqual({ status: 'saved', path: target });
    expect(readFileSync(target, 'utf8')).toBe('result');
    expect(names).toEqual(['a_b_report.txt']);
    await save();
    expect(started).toHaveLength(1);
    const [record] = readdirSync(records);
    expect(statSync(path.join(records, record!)).mode & 0o777).toBe(0o600);

    // A transfer that has expired is started again, under another key.
    transfers.set('t1', { id: 't1', state: 'EXPIRED' });
    await save();
    expect(new Set(started).size).toBe(2);
  });

  test('nothing is transferred for a cancelled dialog, and a closed window ends its transfer', async () => {
    const { transfers, transport } = createTransport();
    expect(await createService(transport).save('1', scope, artifact)).toEqual({
      status: 'cancelled',
    });
    expect(transport.start).not.toHaveBeenCalled();

    const folder = temporaryDirectory();
    const service = createService(transport, { chooseFile: async () => path.join(folder, 'a') });
    transport.find.mockImplementation(async (_lease, id) => transfers.get(id));
    const saving = service.save('1', scope, artifact);
    await eventually(() => transport.find.mock.calls.length).toBeGreaterThan(0);
    service.release('1');
    await expect(saving).rejects.toThrow('STALE_CONTEXT');
    expect(readdirSync(folder)).toEqual([]);
  });

  test('are shown on this computer if it can', async () => {
    const { transport } = createTransport();
    const localPreviewHost = async ({ bytes }: { bytes: Uint8Array }) =>
      Buffer.from(bytes).toString();
    const local = createService(transport, { localPreviewHost });
    expect(await local.preview('1', scope, artifact)).toBe('result');
    expect(await createService(transport).preview('1', scope, artifact)).toBe(
      'https://preview.example',
    );
  });

  test('a fifth transfer waits, and leaves no slot taken when it is given up', async () => {
    const { signal } = new AbortController();
    const releases = await Promise.all(Array.from({ length: 4 }, () => acquireSlot(signal)));
    const waiting = new AbortController();
    const fifth = acquireSlot(waiting.signal);
    waiting.abort();
    await expect(fifth).rejects.toThrow('STALE_CONTEXT');
    releases.forEach((release) => release());
    const again = await Promise.all(Array.from({ length: 4 }, () => acquireSlot(signal)));
    again.forEach((release) => release());
  });

  test.each([
    ['EXPIRED', undefined, 'ARTIFACT_EXPIRED'],
    ['CANCELLED', 'FILE_NOT_FOUND', 'ARTIFACT_CANCELLED'],
    ['FAILED', 'SESSION_BUSY', 'TASK_BUSY'],
    ['FAILED', 'FILE_CHANGED', 'ARTIFACT_FILE_CHANGED'],
    ['FAILED', 'toString', 'ARTIFACT_UPLOAD_FAILED'],
  ] as const)('%s with the reason %s is %s', (state, reason, code) => {
    expect(transferError({ state, error: { reason } })).toBe(code);
  });

  test('a record needs a proper key', async () => {
    const repository = new RemoteArtifactTransferRepository();
    await expect(repository.get('A'.repeat(64))).rejects.toThrow('Invalid artifact record key');
  });
});

describe('office previews', () => {
  afterEach(() => void vi.useRealTimers());

  test.each([
    ['a busy service, then later', [failure(503, {}, { 'retry-after': '2' })], [2000]],
    ['two failures of the network', [new TypeError(), new TypeError()], [1000, 2000]],
    ['a delay in the answer', [failure(429, { retryAfterMs: 5000 })], [5000]],
  ])('waits after %s', async (_what, failures, delays) => {
    vi.useFakeTimers();
    const startedAt = Date.now();
    const ids = new Set<string>();
    const times: number[] = [];
    const left = [...failures];
    const call = async (_artifact: string, _options: object, requestId: string) => {
      ids.add(requestId);
      times.push(Date.now() - startedAt);
      const error = left.shift();
      if (error) throw error;
      return 'ready';
    };
    const { signal } = new AbortController();
    const result = officeRequestWithRetry(call, 'a', {}, signal, () => true);
    await vi.runAllTimersAsync();
    expect(await result).toBe('ready');
    expect(times.slice(1).map((time, index) => time - times[index]!)).toEqual(delays);
    expect(ids.size).toBe(1);
  });

  test.each([
    ['a delay that is too long', failure(503, {}, { 'retry-after': '40' })],
    ['a bad request', failure(400)],
    ['a failure that the service calls final', failure(503, { retryable: false })],
  ])('gives up at once after %s', async (_what, error) => {
    const call = vi.fn<() => Promise<string>>(async () => Promise.reject(error));
    const { signal } = new AbortController();
    await expect(officeRequestWithRetry(call, 'a', {}, signal, () => true)).rejects.toBe(error);
    expect(call).toHaveBeenCalledOnce();
  });

  test.each([
    [failure(403, { reason: 'PREVIEW_TOO_LARGE' }), 'FORBIDDEN'],
    [failure(422, { reason: 'PREVIEW_TOO_LARGE' }), 'ARTIFACT_PREVIEW_TOO_LARGE'],
    [failure(410, { reason: 'ARTIFACT_OBJECT_EXPIRED' }), 'ARTIFACT_EXPIRED'],
    [new TypeError(), 'ARTIFACT_PREVIEW_FAILED'],
  ])('%s means %s', (error, code) => {
    expect(mapOfficeError(error).code).toBe(code);
  });
});
