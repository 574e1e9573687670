import { expect, test } from 'vitest';
import { WindowsRecycleProvider } from './windows-recycle-provider.ts';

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
