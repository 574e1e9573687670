import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { runProgram as runSystemProgram } from '#main/lib/system/run-program.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { SystemClipboardService } from './system-clipboard.ts';

/** Creates the service for a clipboard that holds the given formats. */
function createService(platform: NodeJS.Platform, held: Record<string, string | Error> = {}) {
  const commands: string[][] = [];
  const written: Record<string, string>[] = [];
  const warnings: unknown[] = [];
  const service = new SystemClipboardService({
    platform,
    clipboard: () => ({
      read: async () => ({}),
      write: async () => {},
      formats: {
        list: async () => Object.keys(held),
        async read(name) {
          const value = held[name];
          if (value instanceof Error) throw value;
          return value === undefined ? null : new TextEncoder().encode(value);
        },
        async write(formats) {
          const texts = Object.entries(formats).map(([name, content]) => [
            name,
            new TextDecoder().decode(content),
          ]);
          written.push(Object.fromEntries(texts) as Record<string, string>);
          return true;
        },
      },
    }),
    runProgram(file, args) {
      commands.push([file, ...args]);
      return runSystemProgram(commands.length > 1 ? 'false' : 'true', []);
    },
    log: { ...log, warn: (...warning: unknown[]) => warnings.push(warning) },
  });
  return { service, commands, written, warnings };
}

it('copies files the way that each system pastes them', async () => {
  const file = path.join(temporaryDirectory(), "it's a b.txt");
  writeFileSync(file, '');
  const linux = createService('linux');
  await linux.service.copyFileReferences([file]);
  const address = `file://${encodeURI(file)}`;
  expect(linux.written).toMatchObject([
    { 'x-special/gnome-copied-files': `copy\n${address}`, 'text/uri-list': `${address}\r\n` },
  ]);

  const windows = createService('win32');
  await windows.service.copyFileReferences([file]);
  const [program, ...args] = windows.commands[0]!;
  expect([program, ...args.slice(0, -1)]).toEqual([
    'powershell.exe',
    '-NoProfile',
    '-NonInteractive',
    '-STA',
    '-EncodedCommand',
  ]);
  const script = Buffer.from(args.at(-1)!, 'base64').toString('utf16le');
  const [, data] = /FromBase64String\('([^']+)'\)/.exec(script) ?? [];
  expect(JSON.parse(Buffer.from(data!, 'base64').toString())).toEqual({ files: [file] });

  await expect(windows.service.copyFileReferences([file])).rejects.toMatchObject({
    code: 'FILE_OPERATION_FAILED',
    message: 'Native file copy failed',
  });
  await expect(windows.service.copyFileReferences([`${file}x`])).rejects.toMatchObject({
    code: 'FILE_NOT_FOUND',
  });
  await expect(createService('aix').service.copyFileReferences([file])).rejects.toMatchObject({
    code: 'CAPABILITY_UNAVAILABLE',
  });
  const stale = (): never => {
    throw new Error('stale');
  };
  await expect(linux.service.copyFileReferences([file], stale)).rejects.toThrow('stale');
});

it.each<[held: Record<string, string | Error>, expected: object]>([
  [
    { 'Text/URI-List': '# copied\r\nfile:///home/a%20b.txt\r\nhttps://example.com\r\n' },
    {
      status: 'ok',
      source: 'uri-list',
      entries: [{ path: '/home/a b.txt', name: 'a b.txt' }],
      rejectedCount: 1,
    },
  ],
  [{ 'text/uri-list': 'https://example.com' }, { status: 'none' }],
  [{}, { status: 'none' }],
  [
    { 'x-special/gnome-copied-files': 'file:///a', 'text/uri-list': new Error('gone') },
    { status: 'invalid', reason: 'read-failed' },
  ],
  [
    { 'x-special/gnome-copied-files': 'file:///a', 'text/uri-list': 'file:///b' },
    { status: 'ok', entries: [{ path: '/b', name: 'b' }] },
  ],
])('reads the files of %j', async (held, expected) => {
  expect(await createService('linux', held).service.readFileReferences()).toMatchObject(expected);
  expect(await createService('darwin', held).service.readFileReferences()).toEqual({
    status: 'none',
  });
});

it('refuses text that is no image', async () => {
  const { service } = createService('linux');
  await expect(service.writeImage('data:image/png;base64,')).rejects.toThrow(
    'Invalid clipboard image data',
  );
});
