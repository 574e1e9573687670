import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { runCli } from './run-cli.ts';

const shim = path.join(applicationDirectory(), 'resources/cli-connectors/cli-shim');

test('bash 3.2, the only one that macOS has, can read the shim', () => {
  // Until bash 4.1, a pattern such as "@(a|b)" is a syntax error unless the shell has switched on "extglob" before.
  const code = readFileSync(shim, 'utf8').replaceAll(/^\s*#.*$/gm, '');
  const pattern = code.search(/[=!]=\s*[^\s\]]*[@?+*!]\(/);
  expect(pattern).toBeGreaterThan(0);
  expect(code.slice(0, pattern)).toMatch(/^shopt -s .*\bextglob\b/m);
  // These came with bash 4 and later.
  const laterSyntax =
    /\b(?:mapfile|readarray|coproc|globstar|lastpipe)\b|(?:declare|local) -[aA-Z]*[An]|\|&|&>>|;;?&|\$\{\w+(?:\^|,|@[A-Z])|\[\[ -v\b|\[-\d+\]|wait -n|exec \{/;
  expect(code).not.toMatch(laterSyntax);
});

test('a command in the temporary folder of Git Bash starts its tool there', async () => {
  const bin = temporaryDirectory();
  // Git Bash calls the user's temporary folder "/tmp". Only this program knows where it lies.
  const cygpath = '#!/bin/bash\nprintf "C:/Users/Ann/Temp%s" "${2#/tmp}"\n';
  writeFileSync(path.join(bin, 'cygpath'), cygpath, { mode: 0o755 });
  let directory = '';
  const port = await startServer(async (incoming, outgoing) => {
    [directory = ''] = (await buffer(incoming)).toString().split('\0');
    outgoing.writeHead(200, { 'x-exit-code': 0, 'x-error-length': 0 }).end();
  });
  const env = {
    PATH: `${bin}:${process.env.PATH}`,
    OSTYPE: 'msys',
    NKWORK_SHIM_PORT: String(port),
    NKWORK_SHIM_ROUTE: 'tool',
    NKWORK_SHIM_TOKEN: 'token',
  };
  const { exitCode } = await runCli('/bin/bash', [shim, 'x'], { env, cwd: '/tmp' });
  expect({ exitCode, directory }).toEqual({ exitCode: 0, directory: 'C:/Users/Ann/Temp' });
});
