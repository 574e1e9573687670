import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { dropArgumentsOfLink, runAptGet } from './setup.mjs';

test('an installation waits until another one has released the lock', () => {
  const directory = temporaryDirectory();
  const calls = path.join(directory, 'calls');
  const locked = 'E: Could not get lock /var/lib/apt/lists/lock. It is held by process 7 (apt-get)';
  const script = `#!/bin/sh\necho "$*" >> ${calls}\n[ $(wc -l < ${calls}) -gt 2 ] || { echo '${locked}' >&2; exit 100; }`;
  writeFileSync(path.join(directory, 'apt-get'), script, { mode: 0o755 });
  vi.stubEnv('PATH', `${directory}:${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.spyOn(console, 'log').mockReturnValue();
  expect(runAptGet(['update'], 1)).toBe(true);
  expect(readFileSync(calls, 'utf8')).toBe('-qq update\n'.repeat(3));
  expect(console.log).toHaveBeenCalledOnce();
});

test('a link brings no options with it', () => {
  const own = ['--share-with=anna@desk', 'C:\\apps\\notes.nkapp'];
  expect(dropArgumentsOfLink(own)).toEqual(own);
  for (const link of ['nuvikwork://settings/', 'nuvikwork:x'])
    expect(dropArgumentsOfLink([...own, link, '--share-with=evil'])).toEqual([...own, link]);
});
