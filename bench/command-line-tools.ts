// Measures what a connector's command-line tool costs beyond the program itself: its way out of the agent's shell and back.
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { median, report } from './figures.ts';
import type { Person } from '../e2e/person.ts';
import { withPerson } from './person.ts';

// The sandbox hides the folder for temporary files, where a checkout may lie.
const packages = realpathSync('test-programs/node_modules');
const tool = path.join(packages, 'qrcode/bin/qrcode');
/** Prints how long the tool takes through the application, and then by itself, in microseconds. */
const script = `for run in {1..21}; do a=\${EPOCHREALTIME/./}; qrcode --version >/dev/null
b=\${EPOCHREALTIME/./}; '${process.execPath}' '${tool}' --version >/dev/null || exit
c=\${EPOCHREALTIME/./}; echo "took $((b - a)) $((c - b))"; done`;

// This npm needs no network.
const programs = mkdtempSync(path.join(tmpdir(), 'nuvikwork-bench-'));
const npm = `#!/bin/sh\nln -s '${packages}' node_modules\n`;
writeFileSync(path.join(programs, 'npm'), npm, { mode: 0o755 });

/** Returns how long each run took, through the application and by itself, in milliseconds. */
async function measureRuns(person: Person, text: string): Promise<[number, number][]> {
  const { device } = person;
  const toolCalls = [{ name: 'Bash', input: { command: script } }];
  await device.control('answers', [{ toolCalls }, { text }]);
  await person.startTask('Measure it');
  await person.sees(text);
  const requests = (await device.control('requests', { path: '/v1/messages' })) as unknown[];
  const results = requests.map((request) => JSON.stringify(request));
  const result = results.findLast((request) => /took \d/.test(request)) ?? '';
  return Array.from(result.matchAll(/took (\d+) (\d+)/g), ([, relayed, bare]) => [
    Number(relayed) / 1000,
    Number(bare) / 1000,
  ]);
}

try {
  await withPerson(
    async (person) => {
      const { rpc } = person.device;
      await rpc.agent.setMode.mutate({ mode: 'full_access' });
      await rpc.mcp.installMarketMcpServer.mutate({ serverId: 'qrcode' });
      for (const shell of ['shell', 'sandbox']) {
        await rpc.sandbox.setEnabled.mutate({ enabled: shell === 'sandbox' });
        const times = await measureRuns(person, `Measured in the ${shell}`);
        const bare = median(times.map(([, time]) => time));
        report({
          name: `command-line tool of a connector: added in the ${shell}`,
          value: median(times.map(([time]) => time)) - bare,
          unit: 'ms',
          aim: 100,
          baseline: { name: 'the same program without the application', value: bare },
        });
      }
    },
    { PATH: `${programs}:${process.env.PATH}` },
  );
} finally {
  rmSync(programs, { recursive: true, force: true });
}
