import { copyFileSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { sha256Hex, sha256OfFile } from '#main/lib/system/digest.ts';
import type { RunProgram, RunResult } from '#main/lib/system/run-program.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { BuiltinPrograms } from './builtin-programs.ts';
import {
  normalizeBuiltinBinArch,
  readArtifactVersion,
  verifyBundledArtifact,
} from './verify-program.ts';

const bash = '/bin/bash';
const version = 'GNU bash';
const arch = normalizeBuiltinBinArch();
const otherArch = arch === 'amd64' ? 'arm64' : 'amd64';
const finished: RunResult = {
  exitCode: 0,
  stdout: '',
  stderr: version,
  timedOut: false,
  truncated: false,
};

/** Returns the first bytes of a program for Windows. */
function windowsProgram(): string {
  const header = Buffer.alloc(512);
  header.write('MZ');
  header.writeUInt32LE(128, 0x3c);
  header.write('PE\0\0', 128);
  header.writeUInt16LE(0x86_64, 132);
  const file = path.join(temporaryDirectory(), 'tool.exe');
  writeFileSync(file, header);
  return file;
}

test.skipIf(process.platform !== 'linux')(
  'a program must be the expected one before it is started',
  async () => {
    const sha256 = await sha256OfFile(bash);
    const expected = { filePath: bash, version, upstreamSha256: sha256 };
    await verifyBundledArtifact(expected);
    let starts = 0;
    const run: RunProgram = async () => {
      starts += 1;
      return finished;
    };
    const check = (more: object) => verifyBundledArtifact({ ...expected, ...more }, run);
    await expect(check({ upstreamSha256: sha256Hex('') })).rejects.toThrow('SHA-256 mismatch');
    await expect(check({ arch: otherArch })).rejects.toThrow(`not made for linux on ${otherArch}`);
    await expect(check({ filePath: import.meta.filename })).rejects.toThrow('not made for');
    expect(starts).toBe(0);
    await expect(check({ version: 'v0.0.1' })).rejects.toThrow('version mismatch: expected v0.0.1');
    await expect(check({ sourceCommit: 'abc' })).rejects.toThrow('source commit mismatch');
    // The version may be printed as an error.
    await check({});
  },
);

test('Windows trusts the signature, which has changed the digest', async () => {
  const calls: string[] = [];
  let isSigned = false;
  const filePath = windowsProgram();
  const run: RunProgram = async (file, args, options) => {
    calls.push(path.basename(file));
    if (file !== 'powershell.exe') return finished;
    // The script is the last argument, and finds the path in the environment.
    const [, variable = ''] = /\$env:(\w+)/.exec(args.at(-1)!) ?? [];
    return { ...finished, exitCode: isSigned && options?.env?.[variable] === filePath ? 0 : 1 };
  };
  const request = {
    filePath,
    platform: 'win32',
    arch: 'amd64',
    requirePlatformSignature: true,
    upstreamSha256: sha256Hex(''),
    version,
  } as const;
  await expect(verifyBundledArtifact(request, run)).rejects.toThrow('signature');
  isSigned = true;
  await verifyBundledArtifact(request, run);
  expect(calls).toEqual(['powershell.exe', 'powershell.exe', 'tool.exe']);
});

test('only macOS gets a second chance to answer in time', async () => {
  let starts = 0;
  const run: RunProgram = async () => {
    starts += 1;
    return starts === 1 ? { ...finished, exitCode: null, timedOut: true } : finished;
  };
  expect(await readArtifactVersion(bash, 'darwin', run)).toContain(version);
  starts = 0;
  await expect(readArtifactVersion(bash, 'linux', run)).rejects.toThrow(
    'Bundled artifact version probe failed: code=none, signal=none, timedOut=true',
  );
});

test.skipIf(process.platform !== 'linux')(
  'a shipped program is released once it has been checked',
  async () => {
    const resources = temporaryDirectory();
    const directory = path.join(temporaryDirectory(), 'ext');
    const ship = (bins: object): void =>
      writeFileSync(
        path.join(resources, 'manifest.json'),
        JSON.stringify({ schemaVersion: 1, bins }),
      );
    const start = async () => {
      const programs = new BuiltinPrograms({ resources, directory, log });
      await programs.initialize();
      return programs;
    };
    expect((await start()).list()).toEqual([]);

    mkdirSync(path.join(resources, 'bin'));
    copyFileSync(bash, path.join(resources, 'bin/tool'));
    const sha256 = await sha256OfFile(bash);
    const describe = (more: object) => ({
      version,
      files: { [`linux-${arch}`]: { path: 'bin/tool', sha256, ...more } },
    });
    ship({
      tool: describe({}),
      changed: describe({ sha256: sha256Hex('') }),
      away: describe({ path: '../x' }),
    });
    const programs = await start();
    expect(programs.list()).toEqual(['tool']);
    const released = programs.find('tool')!;
    expect(readdirSync(directory)).toEqual(['tool', 'tool.sha256']);
    const { ino } = statSync(released);
    expect((await start()).find('tool')).toBe(released);
    expect(statSync(released).ino).toBe(ino);

    // An update that fails its check leaves the program of the last one, unless that has changed.
    ship({ tool: describe({ sha256: sha256Hex('') }) });
    expect((await start()).find('tool')).toBe(released);
    writeFileSync(released, 'changed');
    expect((await start()).list()).toEqual([]);

    ship([]);
    expect((await start()).list()).toEqual([]);
  },
);
