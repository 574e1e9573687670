// The program that other agents start as an MCP server. It passes their messages on to the running application.

import { readFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { connectionFileSchema } from '../server/connection-file.ts';

try {
  const file = process.argv[2] ?? '';
  const { endpoint, token } = connectionFileSchema.parse(JSON.parse(await readFile(file, 'utf8')));
  const application = connect(endpoint, () => {
    application.write(`${JSON.stringify({ token })}\n`);
    process.stdin.pipe(application).pipe(process.stdout);
  });
  application.on('error', fail);
  application.on('close', () => process.exit(0));
} catch {
  fail();
}

function fail(): never {
  console.error('The application is not running, or control by other programs is switched off.');
  process.exit(1);
}
