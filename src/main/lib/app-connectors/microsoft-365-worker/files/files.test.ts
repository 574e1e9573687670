import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { resolveDownloadDestination, saveDownload } from './download-destination.ts';
import { buildDriveUploadPath, resolveItem } from './drive-paths.ts';

describe('buildDriveUploadPath', () => {
  const target = { driveId: 'b!1', localPath: '/home/li/合同 #1.docx' };
  const name = encodeURIComponent('合同 #1.docx');

  it.each([
    [{}, `/drives/b!1/root:/${name}:/content`],
    [{ parentItemId: ' root ' }, `/drives/b!1/root:/${name}:/content`],
    [{ parentItemId: 'folder/1' }, `/drives/b!1/items/folder%2F1:/${name}:/content`],
    [{ parentItemId: 'root', targetItemId: 'item' }, '/drives/b!1/items/item/content'],
    [
      { fileName: 'a.txt', conflictBehavior: 'fail' },
      '/drives/b!1/root:/a.txt:/content?@microsoft.graph.conflictBehavior=fail',
    ],
  ])('%j', (options, expected) => {
    expect(buildDriveUploadPath({ ...target, ...options })).toBe(expected);
  });
});

describe('resolveItem', () => {
  it.each([
    ['/', '/me/drive/root'],
    ['/报告/a b.docx', `/me/drive/root:/${encodeURIComponent('报告')}/a%20b.docx:`],
    ['b!1:item', '/drives/b!1/items/item'],
    ['item', '/me/drive/items/item'],
    ['https://contoso.example/x', '/shares/u!aHR0cHM6Ly9jb250b3NvLmV4YW1wbGUveA/driveItem'],
  ])('finds %s', (item, expected) => {
    expect(resolveItem(item, '/me/drive')).toBe(expected);
  });

  it('refuses to leave the folder', () => {
    expect(() => resolveItem('/a/../b', '/me/drive')).toThrow('is not the id or name');
  });
});

describe('the destination of a download', () => {
  let directory: string;
  const item = { name: '../合同:1.txt' };
  const getDownloadsDir = async (): Promise<string> => directory;

  beforeEach(async () => {
    directory = await mkdtemp(path.join(tmpdir(), 'microsoft-365-'));
    await writeFile(path.join(directory, 'taken.txt'), 'old');
  });

  afterEach(() => rm(directory, { recursive: true }));

  it.each([
    [{ localPath: '/a', outputDir: '/b' }, 'Use either localPath or outputDir, not both'],
    [{ localPath: 'a' }, 'localPath must be an absolute path'],
    [{ outputDir: 'a' }, 'outputDir must be an absolute path'],
    [{ fileName: 'taken.txt', conflictBehavior: 'fail' }, 'Destination file already exists'],
  ] as const)('refuses %j', async (request, message) => {
    const options = { driveItemId: 'id', ...request };
    await expect(resolveDownloadDestination(options, item, getDownloadsDir)).rejects.toThrow(
      message,
    );
  });

  it('stays in the folder whatever the name of the item is', async () => {
    const destination = await resolveDownloadDestination(
      { driveItemId: 'id' },
      item,
      getDownloadsDir,
    );
    expect(path.dirname(destination)).toBe(directory);
  });

  it('keeps the old file until the new one is complete', async () => {
    const request = {
      driveItemId: 'id',
      fileName: 'taken.txt',
      conflictBehavior: 'replace',
    } as const;
    const file = path.join(directory, 'taken.txt');
    const broken = new Response(
      new ReadableStream({
        start(controller) {
          controller.enqueue(new TextEncoder().encode('half'));
          controller.error(new Error('The connection was lost'));
        },
      }),
    );
    await expect(saveDownload(broken, request, item, getDownloadsDir)).rejects.toThrow('was lost');
    expect(await readFile(file, 'utf8')).toBe('old');
    await saveDownload(new Response('new'), request, item, getDownloadsDir);
    expect(await readFile(file, 'utf8')).toBe('new');
  });

  it('gives a new file its name only when it is complete', async () => {
    const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
    const request = { driveItemId: 'id', fileName: 'new.txt' };
    const saving = saveDownload(new Response(readable), request, item, getDownloadsDir);
    const writer = writable.getWriter();
    await writer.write(new TextEncoder().encode('half'));
    await writer.write(new TextEncoder().encode(' and half'));
    expect(await readdir(directory)).not.toContain('new.txt');
    await writer.close();
    expect(await readFile(await saving, 'utf8')).toBe('half and half');
    expect(await readdir(directory)).toEqual(['new.txt', 'taken.txt']);
  });

  it('leaves nothing behind if the old file cannot be replaced', async () => {
    await mkdir(path.join(directory, 'folder'));
    const request = {
      driveItemId: 'id',
      fileName: 'folder',
      conflictBehavior: 'replace',
    } as const;
    const saving = saveDownload(new Response('new'), request, item, getDownloadsDir);
    await expect(saving).rejects.toThrow('rename');
    expect(await readdir(directory)).toEqual(['folder', 'taken.txt']);
  });

  it('gives downloads at the same time different names', async () => {
    const request = { driveItemId: 'id', fileName: 'taken.txt' };
    const files = await Promise.all(
      ['a', 'b', 'c'].map((text) =>
        saveDownload(new Response(text), request, item, getDownloadsDir),
      ),
    );
    expect(new Set(files).size).toBe(3);
    expect(await Promise.all(files.map((file) => readFile(file, 'utf8')))).toEqual(['a', 'b', 'c']);
  });
});
