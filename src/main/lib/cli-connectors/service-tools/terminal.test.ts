import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { runCli } from '../road/run-cli.ts';
import { wrapInTerminal } from './terminal.ts';

/** Like the program of macOS, it ends if its input is a socket. Node gives its children sockets in place of pipes. */
const scriptOfMacOs = `#!/bin/bash
if [[ -S /dev/stdin ]]; then
  echo 'script: tcgetattr/ioctl: Operation not supported on socket' >&2
  exit 1
fi
shift 2
exec "$@"
`;

test('a tool gets a terminal on macOS too', async () => {
  const standIn = path.join(temporaryDirectory(), 'script');
  writeFileSync(standIn, scriptOfMacOs, { mode: 0o755 });
  const [file, args] = wrapInTerminal('/bin/cat', [], 'darwin');
  const [program, ...words] = [file, ...args].map((word) =>
    word.replace('/usr/bin/script', standIn),
  );
  const { exitCode, stdout, stderr } = await runCli(program!, words, {
    env: { PATH: process.env.PATH },
    input: 'bot\r',
  });
  expect([exitCode, stdout.toString(), stderr.toString()]).toEqual([0, 'bot\r', '']);
});
