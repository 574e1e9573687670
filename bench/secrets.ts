import { toScanText } from '#main/lib/security/checks/findings.ts';
import { builtinRuleDocument } from '#main/lib/security/detector/builtin-rules.ts';
import {
  buildSensitiveRuleCandidate,
  type RuleDocument,
} from '#main/lib/security/detector/rule-candidate.ts';
import type { RuleFile } from '#main/lib/security/detector/scan-protocol.ts';
import { Scanner } from '#main/lib/security/detector/scanner.ts';
import { median, report } from './figures.ts';

// Measures the secret detector on a megabyte of ordinary text, and on texts that are made to stall it.

const megabyte = (piece: string) => piece.repeat(Math.ceil(2 ** 20 / piece.length));

function measure(document: RuleDocument, text: string): number {
  const scanner = new Scanner(
    JSON.parse(buildSensitiveRuleCandidate(document, 'builtin').text) as RuleFile,
  );
  const times = Array.from({ length: 5 }, () => {
    const start = performance.now();
    scanner.scan([toScanText('body', text)]);
    return performance.now() - start;
  });
  return median(times);
}

const prose =
  'The quarterly figures for the northern region are in the attached report. 第三季度报告已完成。\n';
const keywords = 'Get access at https://example.test/task-list and choose a password.\n';
const ordinary = `${megabyte(prose.repeat(20) + keywords)}api_key = sk-madeup0123456789abcdefghij\n`;
const crafted = [
  'sk-',
  'password=',
  '://a:',
  'eyJ.eyJ',
  'bearer ',
  '-----BEGIN PRIVATE KEY-----',
  'sk-aaaaaaaaaaaaaaaaaaaaaaaa ',
];
const backtracking = { rules: [{ name: 'nested', pattern: '(a+)+b' }] };

report({
  name: 'secrets: scan 1 MB',
  value: measure(builtinRuleDocument, ordinary),
  unit: 'ms',
  aim: 50,
});
report({
  name: 'secrets: scan 1 MB of crafted text, the worst case',
  value: Math.max(
    ...crafted.map((piece) => measure(builtinRuleDocument, megabyte(piece))),
    measure(backtracking, megabyte('a')),
  ),
  unit: 'ms',
  aim: 2000,
});
