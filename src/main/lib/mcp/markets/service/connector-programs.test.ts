import { execFileSync, spawnSync } from 'node:child_process';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { ConnectorPrograms } from './connector-programs.ts';

const hasPip = spawnSync('python3', ['-m', 'pip', '--version']).status === 0;

/** Writes the smallest package that pip accepts, with a program of that name. */
const writePackage = `
import sys, zipfile
with zipfile.ZipFile(sys.argv[1] + '/uv-1.0-py3-none-any.whl', 'w') as wheel:
    info = 'uv-1.0.dist-info/'
    program = zipfile.ZipInfo('uv-1.0.data/scripts/uvx')
    program.external_attr = 0o100755 << 16
    wheel.writestr(program, '#!/bin/sh\\necho runs')
    wheel.writestr(info + 'METADATA', 'Metadata-Version: 2.1\\nName: uv\\nVersion: 1.0\\n')
    wheel.writestr(info + 'WHEEL', 'Wheel-Version: 1.0\\nRoot-Is-Purelib: true\\nTag: py3-none-any\\n')
    wheel.writestr(info + 'RECORD', '')
`;

test.runIf(hasPip)('a missing uv is named and installed, and then it is found', async () => {
  const [packages, directory] = [temporaryDirectory(), temporaryDirectory()];
  const programs = new ConnectorPrograms({
    findUserPath: async () => path.join(directory, 'bin'),
    directory,
  });
  expect(await programs.findMissing({ command: 'node' })).toBeNull();
  expect(await programs.findMissing({ url: 'https://crm.test/mcp' })).toBeNull();
  expect(await programs.findMissing({ command: 'no-such-crm' })).toEqual({ name: 'no-such-crm' });

  vi.stubEnv('PIP_NO_INDEX', '1');
  vi.stubEnv('PIP_FIND_LINKS', packages);
  onTestFinished(() => void vi.unstubAllEnvs());
  execFileSync('python3', ['-c', writePackage, packages]);
  await programs.installUv();
  expect(await programs.findMissing({ command: 'uvx' })).toBeNull();
  expect(execFileSync(path.join(directory, 'bin', 'uvx'), { encoding: 'utf8' })).toBe('runs\n');
});
