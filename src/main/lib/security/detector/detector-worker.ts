import { readFileSync } from 'node:fs';
import { parseArgs } from 'node:util';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { RuleFile, ScanReply, ScanRequest } from './scan-protocol.ts';
import { Scanner } from './scanner.ts';

// The detector program. With --check it describes the rule file and exits. Otherwise it answers scan requests
// until its parent disconnects.

const { values } = parseArgs({
  options: { rules: { type: 'string' }, check: { type: 'boolean' } },
});
const text = readFileSync(values.rules ?? '', 'utf8');
const file = JSON.parse(text) as RuleFile;
const scanner = new Scanner(file);

if (values.check) {
  process.stdout.write(
    JSON.stringify({ ruleCount: file.rules.length, rulesHash: sha256Hex(text) }),
  );
} else {
  process.on('message', ({ id, texts }: ScanRequest) => {
    process.send?.({ id, ...scanner.scan(texts) } satisfies ScanReply);
  });
}
