import { randomBytes } from 'node:crypto';
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { FileCatalogue } from '#services/local-backend/file-store/file-catalogue.ts';
import { publishFiles, receiveFile } from '#services/local-backend/task-runner/task-files.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import type { CloudAttachment, CloudAttachmentContext } from '#shared/cloud-tasks/attachments.ts';
import { sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { endAtEachWait } from '#test/end-at-each-wait.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { inspectCloudAnnotationImage } from './annotation-images.ts';
import { CloudFileAccess } from './cloud-file-access.ts';
import { CloudTaskFileService } from './cloud-task-file-service.ts';
import { CloudTaskOutputService } from './cloud-task-output-service.ts';
import { downloadUrl } from './output-content.ts';

const scope = { runtimeId: 'runtime', generation: 1 };
const draft = { kind: 'create', draftId: 'draft' } as const;
const task = { scope, taskId: 'task' };
const mebibyte = 1024 * 1024;

type Send = (body?: BodyInit) => Promise<Response>;

async function setUp() {
  const state = temporaryDirectory();
  const folder = temporaryDirectory();
  const backend = await startTestBackend({ folder: state });
  onTestFinished(() => backend.close());
  const { accessToken: token } = backend.signIn();
  const requests: string[] = [];
  /** A test replaces `intercept` to disturb requests. */
  const network = { intercept: (_request: string, send: Send): Promise<Response> => send() };
  const current = { scope };
  const access = new CloudFileAccess({
    context: {
      acquireCredential: async () => ({
        kind: 'ready',
        lease: { token, identityKey: 'identity', scope: current.scope },
      }),
      isCurrent: (lease) => sameCloudScope(lease.scope, current.scope),
      canUseCloudFiles: (asked) => sameCloudScope(asked, current.scope),
    },
    configuration: () => ({ apiBaseUrl: serviceOrigins.api, agentId: 'nuvik-code' }),
    fetch: (url, init) => {
      const request = `${init?.method ?? 'GET'} ${new URL(url as string).pathname}`;
      return network.intercept(request, async (body) => {
        const response = await backend.fetch(url, body ? { ...init, body } : init);
        if (response.ok) requests.push(request);
        return response;
      });
    },
  });
  const service = new CloudTaskFileService({
    access,
    pickFiles: async () => [],
    authorize: async () => {},
    confirmSession: async () => {},
    retryDelayMs: 1,
  });
  onTestFinished(() => service.dispose());
  const catalogue = new FileCatalogue(state, backend.accounts.identities[0].id);
  const write = (name: string, content: string | Buffer = name): string => {
    const file = path.join(folder, name);
    writeFileSync(file, content);
    return file;
  };
  const select = (files: string[], context: CloudAttachmentContext = draft) =>
    service.selectSource(1, scope, context, { files });
  const settled = async ({ id }: CloudAttachment, context: CloudAttachmentContext = draft) => {
    const find = () => service.list(1, scope, context).find((slot) => slot.id === id);
    await eventually(() => find()?.status).not.toBe('selected');
    return find()!;
  };
  return { access, catalogue, current, folder, network, requests, select, service, settled, write };
}

const cut = (): Promise<Response> => Promise.reject(new TypeError('fetch failed'));

describe('attachments', () => {
  test('a cut upload goes on where it stopped, and the task gets the same bytes', async () => {
    const { catalogue, folder, network, requests, select, service, settled, write } = await setUp();
    const content = randomBytes(5 * mebibyte);
    let cuts = 0;
    network.intercept = async (request, send) => {
      // The first cut loses the request, and the second one only its answer.
      if (request.endsWith('/chunks/1') && ++cuts === 1) return cut();
      const response = await send();
      return request.endsWith('/complete') && ++cuts === 3 ? cut() : response;
    };
    const [attachment] = await select([write('a b#.bin', content)]);
    expect(await settled(attachment!)).toMatchObject({ status: 'ready', progress: 100 });
    expect(cuts).toBeGreaterThanOrEqual(3);
    const chunks = requests.flatMap((request) => /^PUT .*\/(\d)$/.exec(request)?.[1] ?? []);
    expect(chunks).toEqual(['0', '1']);

    service.promote(1, scope, 'draft', 'task', [attachment!.id]);
    const context = { kind: 'task', taskId: 'task' } as const;
    const held = service.hold(1, scope, [{ id: attachment!.id, context }]);
    const [prepared] = await service.prepareHeld(1, scope, 'session', () => held.attachments);
    const received = await receiveFile(catalogue, prepared!.jupaId, path.join(folder));
    expect(prepared!.fileName).toBe('a b#.bin');
    expect(readFileSync(received).equals(content)).toBe(true);
  });

  test('a file that changes after it was selected is never sent', async () => {
    const { catalogue, network, select, settled, write } = await setUp();
    const file = write('a.txt', 'first');
    network.intercept = async (request, send) => {
      // The new content has the same size and time.
      const { atime, mtime } = statSync(file);
      if (request === 'POST /api/duxo/v1/upload') {
        writeFileSync(file, 'other');
        utimesSync(file, atime, mtime);
      }
      return send();
    };
    const [attachment] = await select([file]);
    expect(await settled(attachment!)).toMatchObject({
      status: 'failed',
      errorCode: 'INVALID_ATTACHMENT',
    });
    expect(catalogue.list()).toEqual([]);
  });

  test('a file that the store received damaged is deleted there, and can be sent again', async () => {
    const { catalogue, network, select, service, settled, write } = await setUp();
    const pass = network.intercept;
    network.intercept = (request, send) => send(request.startsWith('PUT') ? 'wrong' : undefined);
    const [attachment] = await select([write('a.txt', 'right')]);
    expect((await settled(attachment!)).errorCode).toBe('ARTIFACT_INTEGRITY_FAILED');
    expect(catalogue.list()).toEqual([]);
    network.intercept = pass;
    service.retry(1, scope, attachment!.id);
    expect((await settled(attachment!)).status).toBe('ready');
  });

  test('does not try again when the store is full', async () => {
    const { network, select, settled, write } = await setUp();
    let attempts = 0;
    network.intercept = async (request, send) => {
      if (!request.startsWith('PUT')) return send();
      attempts += 1;
      return Response.json({ code: 'STORAGE_FULL' }, { status: 507 });
    };
    const [attachment] = await select([write('a.txt')]);
    expect((await settled(attachment!)).errorCode).toBe('QUOTA_EXCEEDED');
    expect(attempts).toBe(1);
  });

  test.each([
    ['has arrived', true, 'ready'],
    ['never arrived', false, 'failed'],
  ])('asks the store whether a completion call %s', async (_name, hasArrived, outcome) => {
    const { network, select, service, settled, write } = await setUp();
    const pass = network.intercept;
    let isCut = false;
    network.intercept = async (request, send) => {
      if (!isCut && !request.endsWith('/complete')) return send();
      if (!isCut && hasArrived) await send();
      isCut = true;
      return cut();
    };
    const [attachment] = await select([write('a.txt')]);
    const { id } = attachment!;
    expect((await settled(attachment!)).status).toBe('unknown');
    expect((await service.reconcile(1, scope, id)).status).toBe('unknown');
    expect(() => service.hold(1, scope, [{ id, context: draft }])).toThrow('ATTEMPT_UNRESOLVED');
    network.intercept = pass;
    expect((await service.reconcile(1, scope, id)).status).toBe(outcome);
    service.retry(1, scope, id);
    expect((await settled(attachment!)).status).toBe('ready');
  });

  test('refuses what cannot be attached, and says why', async () => {
    const { folder, select, service, write } = await setUp();
    symlinkSync(write('target'), path.join(folder, 'link'));
    mkdirSync(path.join(folder, 'folder'));
    write('a\nb');
    write('empty', '');
    const refused = [
      ['link', 'symlink'],
      ['folder', 'not-regular-file'],
      ['missing', 'file-unavailable'],
      ['a\nb', 'invalid-name'],
      ['empty', 'empty-file'],
    ];
    for (const [name, reason] of refused)
      await expect(select([path.join(folder, name!)])).rejects.toMatchObject({
        code: 'INVALID_ATTACHMENT',
        trpcDetails: { cloudAttachmentSelectionReason: reason },
      });
    const many = Array.from({ length: 51 }, () => path.join(folder, 'target'));
    await expect(select(many)).rejects.toMatchObject({ code: 'QUOTA_EXCEEDED' });
    expect(service.list(1, scope, draft)).toEqual([]);
  });

  test('keeps windows, scopes and sends apart', async () => {
    const { current, select, service, settled, write } = await setUp();
    const removed: string[] = [];
    service.onChanged(({ attachment }) => {
      if (attachment.status === 'removed') removed.push(attachment.name);
    });
    const slots = await select([write('a'), write('b')]);
    await Promise.all(slots.map((slot) => settled(slot)));
    const [a, b] = slots.map(({ id }) => ({ id, context: draft }));
    expect(() => service.hold(2, scope, [a!])).toThrow('FORBIDDEN');
    expect(() =>
      service.hold(1, scope, [{ id: a!.id, context: { kind: 'task', taskId: 'draft' } }]),
    ).toThrow('FORBIDDEN');

    const held = service.hold(1, scope, [a!]);
    service.remove(1, scope, a!.id);
    expect(removed).toEqual(['a']);
    expect(service.list(1, scope, draft).map(({ name }) => name)).toEqual(['b']);
    held.release();
    held.release();
    expect(removed).toEqual(['a']);
    expect(() => service.remove(1, scope, a!.id)).toThrow('FORBIDDEN');

    current.scope = { ...scope, generation: 2 };
    expect(() => service.hold(1, scope, [b!])).toThrow('STALE_CONTEXT');
    expect(() => service.hold(1, current.scope, [b!])).toThrow('FORBIDDEN');
  });

  test('uploads at most twenty files at once', async () => {
    const { network, select, service, settled, write } = await setUp();
    const waiting: (() => void)[] = [];
    network.intercept = async (request, send) => {
      if (request === 'POST /api/duxo/v1/upload')
        await new Promise<void>((resolve) => waiting.push(resolve));
      return send();
    };
    const slots = await select(Array.from({ length: 22 }, (_, index) => write(`${index}`)));
    await eventually(() => waiting.length).toBe(20);
    service.remove(1, scope, slots[20]!.id);
    waiting.shift()!();
    await eventually(() => waiting.length).toBe(20);
    for (const start of waiting) start();
    expect((await settled(slots[21]!)).status).toBe('ready');
  });

  test('ends an upload in the store that has it, and in no other', async () => {
    const { network, select, service, write } = await setUp();
    const sent: string[] = [];
    network.intercept = (request, send) => {
      sent.push(request.split(' ')[0]!);
      return request.startsWith('PUT') ? new Promise(() => {}) : send();
    };
    const begin = async (name: string) => {
      const [attachment] = await select([write(name)]);
      await eventually(() => sent.at(-1)).toBe('PUT');
      return attachment!;
    };
    service.remove(1, scope, (await begin('a')).id);
    await eventually(() => sent.at(-1)).toBe('DELETE');
    await begin('b');
    service.configurationChanged();
    await begin('c');
    expect(sent.filter((method) => method === 'DELETE')).toHaveLength(1);
  });

  test('accepts images up to 40 million pixels', async () => {
    const image = { width: 16_384, height: 2441 };
    expect(await inspectCloudAnnotationImage(gif(16_384, 2441))).toEqual({
      mediaType: 'image/gif',
      ...image,
    });
    for (const [width, height] of [
      [16_384, 2442],
      [16_385, 1],
      [0, 1],
    ])
      await expect(inspectCloudAnnotationImage(gif(width!, height!))).rejects.toThrow(
        'INVALID_ATTACHMENT',
      );
  });
});

describe('outputs', () => {
  async function setUpOutputs() {
    const parts = await setUp();
    const root = temporaryDirectory();
    const work = path.join(root, 'work');
    mkdirSync(path.join(work, 'output', 'charts'), { recursive: true });
    const publish = async (files: Record<string, string | Buffer>): Promise<void> => {
      for (const [name, content] of Object.entries(files))
        writeFileSync(path.join(work, name), content);
      await publishFiles(parts.catalogue, 'task', { root, work });
    };
    const target = path.join(parts.folder, 'saved.txt');
    const outputs = new CloudTaskOutputService({
      access: parts.access,
      assertTask: () => {},
      chooseFile: async () => target,
    });
    const find = async (name: string) => {
      const listed = await outputs.list(1, task);
      return { ...task, ...listed.find((output) => output.name === name)! };
    };
    return { ...parts, find, outputs, publish, target };
  }

  test('replaces the file that the user has chosen, and reads small ones', async () => {
    const { find, outputs, publish, target } = await setUpOutputs();
    await publish({ 'notes.txt': 'notes', 'output/a.txt': 'result', 'output/charts/b.txt': 'b' });
    const names = async (kind: 'artifact' | 'workspace') =>
      (await outputs.list(1, { ...task, kind })).map(({ name }) => name).sort();
    expect(await names('artifact')).toEqual(['a.txt', 'b.txt']);
    expect(await names('workspace')).toEqual(['a.txt', 'b.txt', 'notes.txt']);

    writeFileSync(target, 'mine');
    const result = await find('a.txt');
    const saved = await outputs.download(1, result);
    expect(saved).toEqual({ status: 'saved', path: target });
    expect(readFileSync(target, 'utf8')).toBe('result');
    const { bytes } = await outputs.readResource(1, result, result.version);
    expect(Buffer.from(bytes).toString()).toBe('result');
    await expect(outputs.download(2, result)).rejects.toThrow('STALE_CONTEXT');
    const downloads = path.join(path.dirname(target), 'new folder');
    const copy = await outputs.copyTo(downloads, 1, result);
    expect(await outputs.copyTo(downloads, 1, result)).toBe(copy);
    expect(readdirSync(downloads)).toEqual(['a.txt']);
    outputs.reset();
    expect(path.basename(await outputs.copyTo(downloads, 1, await find('a.txt')))).toBe(
      'a (2).txt',
    );

    const captured = outputs.captureSidebarFile(1, result)!;
    expect(outputs.resolveAnnotationOriginalFile(1, result)).toBe(
      '/workspace/task/work/output/a.txt',
    );
    outputs.reset();
    expect(outputs.captureSidebarFile(1, result)).toBeUndefined();
    expect(await outputs.restoreSidebarFile(1, task, captured)).toBe(result.resourceId);
    await expect(outputs.list(1, { scope, taskId: '../other' })).rejects.toThrow(
      'PROTOCOL_UNSUPPORTED',
    );
  });

  test('saves no other version than the listed one', async () => {
    const { find, folder, outputs, publish } = await setUpOutputs();
    await publish({ 'output/a.txt': 'first' });
    const result = await find('a.txt');
    await publish({ 'output/a.txt': 'other' });
    await expect(outputs.download(1, result)).rejects.toThrow('STALE_CONTEXT');
    await expect(outputs.readResource(1, result, result.version)).rejects.toThrow('STALE_CONTEXT');
    expect(readdirSync(folder)).toEqual([]);
  });

  test.each([
    ['damaged', 'ARTIFACT_INTEGRITY_FAILED', () => new Response('wrong!')],
    ['too long', 'ARTIFACT_INTEGRITY_FAILED', () => new Response('result and more')],
    ['too short', 'ARTIFACT_INTEGRITY_FAILED', () => new Response('res')],
    [
      'cut off',
      'NETWORK_UNAVAILABLE',
      () =>
        new Response(
          new ReadableStream({
            start: (stream) => stream.enqueue(Buffer.from('res')),
            pull: (stream) => stream.error(new TypeError('terminated')),
          }),
        ),
    ],
  ])('a download that is %s leaves no file', async (_name, code, answer) => {
    const { find, folder, network, outputs, publish } = await setUpOutputs();
    await publish({ 'output/a.txt': 'result' });
    const result = await find('a.txt');
    network.intercept = async (request, send) =>
      request.includes('/content/') ? answer() : send();
    await expect(outputs.download(1, result)).rejects.toThrow(code);
    expect(readdirSync(folder)).toEqual([]);
  });

  test('accepts only plain HTTPS addresses', () => {
    expect(downloadUrl('https://files.example/a?b')).toBe('https://files.example/a?b');
    for (const address of [
      'http://files.example/a',
      'https://files.example:8443/a',
      'https://user@files.example/a',
      undefined,
    ])
      expect(() => downloadUrl(address)).toThrow('CAPABILITY_UNAVAILABLE');
  });
});

test('sends and saves nothing for a user who leaves during any wait', async () => {
  const { access, catalogue, current, network, service } = await setUp();
  const root = temporaryDirectory();
  const work = path.join(root, 'work');
  mkdirSync(path.join(work, 'output'), { recursive: true });
  writeFileSync(path.join(work, 'output', 'a.txt'), 'result');
  await publishFiles(catalogue, 'task', { root, work });
  const { leaks, cutOff } = await endAtEachWait(async ({ term, note, watch }) => {
    const own = { ...scope, generation: current.scope.generation + 1 };
    current.scope = own;
    term.signal?.addEventListener('abort', () => (current.scope = scope));
    network.intercept = (request, send) => {
      note(request);
      return send();
    };
    const folder = temporaryDirectory();
    watch('a file', () => readdirSync(folder).filter((name) => !name.startsWith('.')));
    const outputs = new CloudTaskOutputService({
      access,
      assertTask: () => {},
      chooseFile: async () => path.join(folder, 'saved.txt'),
    });
    const [output] = await outputs.list(1, { scope: own, taskId: 'task' });
    const request = { scope: own, taskId: 'task', ...output! };
    await outputs.download(1, request);
    await outputs.copyTo(folder, 1, request);
    const uploaded = new Promise((resolve) => {
      service.onChanged(({ attachment }) => attachment.status !== 'selected' && resolve(undefined));
    });
    await service.selectSource(1, own, draft, { images: [{ name: 'a.gif', bytes: gif(1, 1) }] });
    await uploaded;
  });
  expect(leaks).toEqual([]);
  expect(cutOff).toBeGreaterThan(30);
}, 120_000);

/** Returns the header of a GIF, which has the size. */
function gif(width: number, height: number): Buffer {
  const header = Buffer.from('GIF89a\0\0\0\0');
  header.writeUInt16LE(width, 6);
  header.writeUInt16LE(height, 8);
  return header;
}
