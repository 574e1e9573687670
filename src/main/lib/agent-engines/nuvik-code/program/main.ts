import { Readable, Writable } from 'node:stream';
import { parseArgs } from 'node:util';
import { ndJsonStream } from '@agentclientprotocol/sdk';
import { keepTimeoutSignals } from '#shared/async/keep-timeout-signals.ts';
import { errorMessage } from '#shared/errors.ts';
import { NUVIK_VARIABLES } from '#shared/agent-engines/nuvik-code.ts';
import { serveAcp } from './acp-front.ts';
import { readConfiguration, requireVariable } from './configuration.ts';
import { installExtension } from './extensions.ts';

async function main(): Promise<void> {
  keepTimeoutSignals();
  const { values, positionals } = parseArgs({
    allowPositionals: true,
    // A prompt may begin with a hyphen, which strict parsing takes for a missing value.
    strict: false,
    options: {
      'append-system-prompt': { type: 'string' },
      'append-system-prompt-file': { type: 'string' },
      consent: { type: 'boolean' },
      scope: { type: 'string' },
    },
  });
  const [command, action, source] = positionals;
  if (command !== undefined) {
    if (command !== 'extensions' || action !== 'install' || !source || !values.consent) {
      throw new Error('Usage: nuvik-code [extensions install DIRECTORY --consent]');
    }
    return installExtension(source, requireVariable(process.env, NUVIK_VARIABLES.home));
  }
  const configuration = await readConfiguration(process.env, values);
  // The agent's commands inherit this environment.
  delete process.env[NUVIK_VARIABLES.apiKey];
  const input = Readable.toWeb(process.stdin) as ReadableStream<Uint8Array>;
  await serveAcp(ndJsonStream(Writable.toWeb(process.stdout), input), configuration);
}

try {
  await main();
  process.exit(0);
} catch (error) {
  process.stderr.write(`${errorMessage(error)}\n`, () => process.exit(1));
}
