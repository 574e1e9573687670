import {
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import type { RunProgram } from '../run-program.ts';
import { openClaimTree } from './claim-tree.ts';
import { digestClaimTargetFile } from './claim-target.ts';
import { copyClaimFile } from './copy-steps.ts';
import { allocateClaimRelativePath, isToleratedAppDataRace } from './relative-paths.ts';
import { readClaimSourceFileStat } from './source-files.ts';
import { detectWindowsLinkKind } from './windows-link-kind.ts';

const always = () => {};
const { signal } = new AbortController();

/** Writes a folder of the old data, beside another account's and one of the user's own. */
function createTree() {
  const directory = temporaryDirectory();
  const at = (...names: string[]): string => path.join(directory, ...names);
  const files = {
    'old/workspace/a/report.md': 'Report',
    'old/workspace/a/bin/tool.sh': 'echo',
    'old/workspace/b/secret.md': 'Secret',
    'documents/own.md': 'Own',
  };
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.dirname(at(name)), { recursive: true });
    writeFileSync(at(name), text, { mode: name.endsWith('.sh') ? 0o755 : 0o644 });
  }
  mkdirSync(at('old/workspace/a/empty'));
  const place = { source: at('old/workspace/a'), target: at('new/a') };
  const open = (withLinks = true) =>
    openClaimTree({
      ...place,
      assertCurrent: always,
      signal,
      ...(withLinks && {
        linkPolicy: {
          sourceSdkRoot: at('old'),
          sourceUserData: at('user-data'),
          referenceRoots: [place],
        },
      }),
    });
  return { at, open };
}

describe('a claimed folder', () => {
  it('is copied whole, for its owner only, and proves it', async () => {
    const { at, open } = createTree();
    const tree = (await open())!;
    expect(tree.bytes).toBe(10);
    const own = await readClaimSourceFileStat(at('documents/own.md'), always);
    expect(tree.add(own!, 'report.md')).toBe(at('new/a/report.md.1'));
    await tree.copy(at('staged'));
    expect(await tree.verify()).toBe(tree.digest);
    const names = readdirSync(at('staged'), { recursive: true }) as string[];
    expect(names.toSorted()).toEqual(['bin', 'bin/tool.sh', 'empty', 'report.md', 'report.md.1']);
    const modes = ['bin', 'bin/tool.sh', 'report.md'].map(
      (name) => lstatSync(at('staged', name)).mode,
    );
    expect(modes.map((mode) => (mode & 0o777).toString(8))).toEqual(['700', '700', '600']);

    writeFileSync(at('staged/report.md'), 'Rep0rt');
    await expect(tree.verify()).rejects.toThrow('CLAIM_TARGET_CHANGED');
    writeFileSync(at('old/workspace/a/report.md'), 'Longer report');
    await expect(tree.copy(at('again'))).rejects.toThrow('CLAIM_SOURCE_CHANGED');
    expect(
      await openClaimTree({ source: at('none'), target: at('x'), assertCurrent: always, signal }),
    ).toBeNull();
  });

  it('keeps its links, but none into the data of others', async () => {
    const { at, open } = createTree();
    const links = {
      inside: 'report.md',
      absolute: at('old/workspace/a/bin'),
      own: at('documents/own.md'),
      foreign: '../b/secret.md',
      nowhere: at('gone'),
    };
    const leftOut = { folder: '../b', parent: '..', loop: '../loop' };
    symlinkSync('loop', at('old/workspace/loop'));
    for (const [name, target] of Object.entries({ ...links, ...leftOut })) {
      symlinkSync(target, at('old/workspace/a', name));
    }
    await expect(open(false)).rejects.toMatchObject({ message: 'CLAIM_SOURCE_UNSAFE' });
    const tree = (await open())!;
    await tree.copy(at('staged'));
    expect(await tree.verify()).toBe(tree.digest);
    const { foreign: _foreign, ...others } = links;
    const read = (name: string): string => readlinkSync(at('staged', name));
    expect(Object.fromEntries(Object.keys(others).map((name) => [name, read(name)]))).toEqual({
      ...others,
      absolute: at('new/a/bin'),
    });
    expect(JSON.parse(readFileSync(at('staged/foreign'), 'utf8'))).toEqual({
      format: 'nuvikwork-preserved-link-v1',
      source: at('old/workspace/a/foreign'),
      target: '../b/secret.md',
      reason: 'identity-boundary',
    });
    for (const name of Object.keys(leftOut)) {
      expect(readFileSync(at('staged', name), 'utf8')).toContain('identity-boundary');
    }
  });
});

it('what a running application removes from its cache is left out, and nothing else', async () => {
  const root = temporaryDirectory();
  const source = path.join(root, 'old/app-data/board');
  const names = ['cache/page', 'cache/style', 'state.json'];
  mkdirSync(path.join(source, 'cache'), { recursive: true });
  for (const name of names) writeFileSync(path.join(source, name), 'x');
  const open = () =>
    openClaimTree({
      source,
      target: path.join(root, 'new/board'),
      assertCurrent: always,
      signal,
      mayVanish: (file, error) => isToleratedAppDataRace(file, path.join(root, 'old'), error),
    });
  const tree = (await open())!;
  const { digest } = tree;
  rmSync(path.join(source, 'cache/page'));
  await tree.copy(path.join(root, 'staged'));
  const copied = readdirSync(path.join(root, 'staged'), { recursive: true }) as string[];
  expect(copied.toSorted()).toEqual(['cache', 'cache/style', 'state.json']);
  expect(await tree.verify()).toBe(digest);

  const other = (await open())!;
  rmSync(path.join(source, 'state.json'));
  await expect(other.copy(path.join(root, 'again'))).rejects.toThrow('ENOENT');
});

it('a file is copied only if it is a file, and nothing is replaced', async () => {
  const { at } = createTree();
  const source = at('documents/own.md');
  const copy = (from: string, to: string) =>
    copyClaimFile({ source: from, target: to, mode: 0o600 }, signal);
  await copy(source, at('copy'));
  await expect(copy(source, at('copy'))).rejects.toThrow('EEXIST');
  symlinkSync(source, at('link'));
  for (const wrong of [at('link'), at('documents')]) {
    await expect(copy(wrong, at('other'))).rejects.toThrow('DIRECTORY_COPY_UNSUPPORTED_ENTRY');
  }
  expect(existsSync(at('other'))).toBe(false);
  symlinkSync(at('gone'), at('broken'));
  await expect(readClaimSourceFileStat(at('broken'), always, true)).rejects.toMatchObject({
    code: 'CLAIM_SOURCE_LINK_BROKEN',
  });
  expect(await readClaimSourceFileStat(at('gone'), always, true)).toBeNull();
});

it('only small files of their own are digested', async () => {
  const { at } = createTree();
  const write = (name: string, bytes: number): string => {
    writeFileSync(at(name), Buffer.alloc(bytes));
    return at(name);
  };
  expect(await digestClaimTargetFile(write('fits', 65_536), always)).toHaveLength(64);
  linkSync(at('fits'), at('twin'));
  for (const file of [write('large', 65_537), at('twin'), at('documents')]) {
    await expect(digestClaimTargetFile(file, always)).rejects.toThrow('CLAIM_UNSAFE_FILE');
  }
});

it.each([
  ['a/b.txt', ['a'], [], 'a.1/b.txt'],
  ['a', ['a/x'], ['a'], 'a.1'],
  ['a', ['a', 'a.1'], [], 'a.2'],
  ['a/b', ['a/c'], ['a'], 'a/b'],
])('%s beside %j becomes %s', (relativePath, files, parents, expected) => {
  const occupied = { files: new Set(files), parents: new Set(parents) };
  expect(allocateClaimRelativePath({ relativePath }, occupied).relativePath).toBe(expected);
  expect(occupied.files.has(expected)).toBe(true);
});

it('a file that a running application has removed is no error', () => {
  const error = (file: string) =>
    Object.assign(new Error('gone'), { code: 'ENOENT', syscall: 'lstat', path: file });
  const isTolerated = (file: string, missing = file): boolean =>
    isToleratedAppDataRace(file, '/sdk', error(missing));
  expect(isTolerated('/sdk/app-data/mail/cache/a/b', '/sdk/app-data/mail/cache/a')).toBe(true);
  expect(isTolerated('/sdk/identities/x/nkapp/app-data/mail/files/a')).toBe(true);
  expect(isTolerated('/sdk/app-data/mail/host/agent.db')).toBe(false);
  expect(isTolerated('/sdk/app-data/mail/cache/a', '/sdk/app-data/mail/cache/b')).toBe(false);
});

it('the kind of a link on Windows is asked without putting its path into a command', async () => {
  const calls: unknown[][] = [];
  const ask = (answer: string, file = 'C:\\old\\a;b', platform = 'win32') => {
    const run: RunProgram = async (program, args, options) => {
      calls.push([program, args.join(' ').includes(file), options?.env?.NK_MIGRATION_LINK_PATH]);
      return { exitCode: 0, stdout: answer, stderr: '', timedOut: false, truncated: false };
    };
    const environment = { SystemRoot: 'C:\\Windows' };
    return detectWindowsLinkKind(file, always, { platform, environment, run });
  };
  expect(await ask('junction\r\n')).toBe('junction');
  expect(await ask('Junction')).toBeUndefined();
  const program = 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe';
  expect(calls[0]).toEqual([program, false, 'C:\\old\\a;b']);
  expect([await ask('dir', 'a'), await ask('dir', '/a', 'linux')]).toEqual([undefined, undefined]);
  expect(calls).toHaveLength(2);
});
