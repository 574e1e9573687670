import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { resolveDeleteTarget } from './delete-targets.ts';
import {
  createWindowsRecycleProvider,
  WindowsRecycleProvider,
} from './windows-recycle-provider.ts';

const identity = { device: '1', inode: '2', ctimeNs: '3', objectType: 'file' } as const;
const entry = { originalPath: 'C:\\a', recyclePath: 'C:\\bin\\a' };

function open(answer: unknown, platform: NodeJS.Platform = 'win32') {
  const inputs: unknown[][] = [];
  const provider = new WindowsRecycleProvider({
    platform,
    programPath: 'recycle.exe',
    async runProgram(_file, _args, options) {
      inputs.push(JSON.parse(String(options?.input)));
      return {
        exitCode: 0,
        stdout: JSON.stringify(answer),
        stderr: '',
        timedOut: false,
        truncated: false,
      };
    },
  });
  return { provider, inputs, restore: () => provider.restore(entry, 'C:\\a', identity, identity) };
}

test('candidates are queried in batches', async () => {
  const { provider, inputs } = open([entry]);
  const candidates = Array.from({ length: 130 }, () => ({ originalPath: 'C:\\a', identity }));
  expect(await provider.list(candidates)).toHaveLength(3);
  expect(inputs.map((batch) => batch.length)).toEqual([64, 64, 2]);
});

test('a restore needs Windows and the exact answer', async () => {
  await open({ status: 'restored' }).restore();
  await expect(open({ status: 'restored', partly: true }).restore()).rejects.toThrow('partly');
  await expect(open({}, 'darwin').restore()).rejects.toThrow('HOST_RESTORE_UNSUPPORTED');
});

test('the shipped program finds the deleted file and restores it, but never over another', async () => {
  const volume = await resolveDeleteTarget(temporaryDirectory());
  const bin = path.join(volume.path, '$Recycle.Bin', 'S-1-5-21');
  const originalPath = path.join(volume.path, '报告.txt');
  mkdirSync(bin, { recursive: true });
  const recycle = async (id: string) => {
    writeFileSync(originalPath, id);
    const target = await resolveDeleteTarget(originalPath);
    renameSync(originalPath, path.join(bin, `$R${id}.txt`));
    const record = [Buffer.of(2), Buffer.alloc(27), Buffer.from(`${originalPath}\0`, 'utf16le')];
    writeFileSync(path.join(bin, `$I${id}.txt`), Buffer.concat(record));
    return target.identity;
  };
  await recycle('A');
  const wanted = await recycle('B');
  const provider = createWindowsRecycleProvider('win32');
  const entries = await provider.list([{ originalPath, identity: wanted }]);
  expect(entries).toEqual([{ originalPath, recyclePath: path.join(bin, '$RB.txt') }]);

  const restore = (parent = volume.identity) =>
    provider.restore(entries[0]!, originalPath, wanted, parent);
  await expect(restore(identity)).rejects.toThrow('folder was replaced');
  writeFileSync(originalPath, 'Newer');
  await expect(restore()).rejects.toThrow('already exists');
  rmSync(originalPath);
  await restore();
  expect(readFileSync(originalPath, 'utf8')).toBe('B');
  expect(readdirSync(bin)).toEqual(['$IA.txt', '$RA.txt']);
});
