import { readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createTestChat, type TestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { RemoteFileCache } from '#main/lib/files/remote-cache/remote-file-cache.ts';
import { addressMapVariable } from '#shared/address-map.ts';
import type { PhoneAccess, PhonePairing } from '#shared/phone/access.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { connectComputer } from '../gateway/test/test-gateway.ts';
import { session } from '../gateway/test/session-log.ts';
import { copyComputerFile } from '../metadata/directory/computer-file.ts';
import type { InspectArtifactRequest, UploadArtifactRequest } from '../session-sdk/api.ts';
import { createArtifactProvider } from './artifact-provider.ts';
import { ArtifactTransferHttpError, ArtifactTransferManager } from './artifact-transfers.ts';

const sessionId = 'chat';
const address = 'https://desk.example';

/** Pairs a phone with the back end of the computer. */
async function pairPhone({ backend }: TestChat['account']) {
  const { accessToken: token } = backend.signIn();
  const call = async <Answer>(method: string, target: string, body?: object): Promise<Answer> => {
    const headers = { authorization: `Bearer ${token}` };
    const request = { method, headers, body: body && JSON.stringify(body) };
    const response = await backend.fetch(`${serviceOrigins.api}/phone/v1${target}`, request);
    expect([target, response.status]).toEqual([target, 200]);
    return (await response.json()) as Answer;
  };
  const { localAddress } = await call<PhoneAccess>('PATCH', '/access', { isOpen: true, address });
  const { id, link } = await call<PhonePairing>('POST', '/pairings');
  let cookie = '';
  const ask = (target: string, body?: object) =>
    fetch(localAddress + target, {
      method: body ? 'POST' : 'GET',
      headers: { cookie, origin: address },
      body: body && JSON.stringify(body),
    });
  const paired = await ask('/api/pair', { code: link.split('#')[1] });
  cookie = paired.headers.get('set-cookie')!.split(';')[0]!;
  await call('POST', `/pairings/${id}/decision`, { isAllowed: true });
  return ask;
}

async function start() {
  const chat = await createTestChat();
  getDatabase().update(chats).set({ worktreePath: chat.directory }).run();
  const provider = createArtifactProvider();
  const { api } = chat.account;
  const answered = new Set<string>();
  /** Loses the first answer to each request. */
  const request: typeof api.request = async (...given) => {
    const answer = await api.request(...given);
    const [{ method, path: target }] = given;
    const isFirst = !answered.has(method + target);
    answered.add(method + target);
    if (isFirst) throw new TypeError('fetch failed');
    return answer;
  };
  const transfers = new ArtifactTransferManager({
    provider,
    getApiBase: () => serviceOrigins.api,
    createSession: () => ({ request }),
    retryDelays: { first: 1, longest: 5 },
  });
  vi.stubEnv(addressMapVariable, chat.account.backend.addressMapFile);
  onTestFinished(() => void vi.unstubAllEnvs());
  const gateway = await connectComputer(chat.account, 'desk');
  const serve = (method: string, params: unknown): Promise<unknown> =>
    chat.asUser(async () =>
      method === 'uploadArtifact'
        ? transfers.uploadArtifact(params as UploadArtifactRequest)
        : transfers.inspectArtifact(params as InspectArtifactRequest),
    );
  onTestFinished(gateway.serveRequests(serve));
  const record = { ...session, sessionId, runtimeId: 'desk' };
  await gateway.publishSessionRecords({ records: [record], isComplete: true });
  const ask = await pairPhone(chat.account);
  const requestFile = async (file: string) => {
    const response = await ask('/api/files', { sessionId, path: file });
    return (await response.json()) as { id?: string; code?: string };
  };
  return { chat, provider, ask, requestFile };
}

test('other devices download a file of a task in several parts, although answers are lost', async () => {
  const { chat, ask, requestFile } = await start();
  const content = Buffer.alloc(9 * 1024 * 1024, 'résumé');
  writeFileSync(path.join(chat.directory, 'report.bin'), content);
  writeFileSync(path.join(chat.directory, 'empty.txt'), '');
  const { id } = await requestFile('report.bin');
  const file = await ask(`/api/files/${id}`);
  expect(file.headers.get('content-disposition')).toBe('attachment');
  expect(Buffer.from(await file.arrayBuffer()).equals(content)).toBe(true);
  const folder = temporaryDirectory();
  const cache = new RemoteFileCache({
    directory: () => folder,
    fetch: chat.account.backend.fetch,
  });
  const copy = () =>
    chat.asUser(() =>
      copyComputerFile(
        { taskId: sessionId, path: 'report.bin' },
        { cache, createSession: () => chat.account.api },
      ),
    );
  const first = await copy();
  expect(path.basename(first)).toBe('report.bin');
  expect(readFileSync(first).equals(content)).toBe(true);
  expect(statSync(first).mode & 0o222).toBe(0);
  expect(await copy()).toBe(first);
  writeFileSync(path.join(chat.directory, 'report.bin'), 'The next version');
  expect(readFileSync(await copy(), 'utf8')).toBe('The next version');
  const empty = await ask(`/api/files/${(await requestFile('empty.txt')).id}`);
  expect(await empty.text()).toBe('');
});

test('a phone gets only files of the task, and no mixture of two versions', async () => {
  const { chat, provider, ask, requestFile } = await start();
  const file = path.join(chat.directory, 'notes.txt');
  writeFileSync(file, 'first');
  symlinkSync('/etc/hostname', path.join(chat.directory, 'link'));
  expect(await requestFile('missing.txt')).toEqual({ code: 'FILE_NOT_FOUND' });
  for (const outside of ['../x', '/etc/hostname', 'link', '.env', '.'])
    expect([outside, await requestFile(outside)]).toEqual([outside, { code: 'INVALID_PATH' }]);
  const inspect = vi.spyOn(provider, 'inspectArtifact');
  const real = createArtifactProvider();
  inspect
    .mockImplementationOnce((asked) => real.inspectArtifact(asked))
    .mockImplementationOnce(async (asked) => {
      const before = await real.inspectArtifact(asked);
      writeFileSync(file, 'other');
      return before;
    });
  expect(await requestFile('notes.txt')).toEqual({ code: 'FILE_CHANGED' });
  expect((await ask('/api/files/unknown')).status).toBe(404);
});

test('only transient failures are repeated', async () => {
  const transfers = new ArtifactTransferManager({
    provider: createArtifactProvider(),
    retryDelays: { first: 1, longest: 2 },
  });
  const failure = (status: number) =>
    new ArtifactTransferHttpError({ status, reason: 'refused', message: `${status}` });
  const controller = new AbortController();
  for (const [status, attempts] of [
    [500, 6],
    [404, 1],
  ] as const) {
    const step = vi.fn<() => Promise<void>>(() => Promise.reject(failure(status)));
    await expect(transfers.retry({ controller }, step)).rejects.toThrow(`${status}`);
    expect(step).toHaveBeenCalledTimes(attempts);
  }
  const hang = (signal: AbortSignal): Promise<void> =>
    new Promise((_resolve, reject) =>
      signal.addEventListener('abort', () => reject(signal.reason as Error)),
    );
  const options = { retries: 1, timeoutMs: 5 };
  await expect(transfers.retry({ controller }, hang, options)).rejects.toMatchObject({
    status: 408,
  });
  setTimeout(() => controller.abort(new Error('stopped')), 5);
  await expect(transfers.retry({ controller }, hang)).rejects.toThrow('stopped');
});
