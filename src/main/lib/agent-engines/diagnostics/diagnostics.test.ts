import { expect, test } from 'vitest';
import { describeEngineConfigurationChange } from './configuration-change.ts';
import {
  createEngineContextUsageSnapshot,
  normalizeContextUsageSnapshot,
} from './context-usage.ts';
import { fitResumeRecords, readRecord } from './native-records.ts';
import { buildPromptSuggestionDiagnosticFields } from './suggestion-fields.ts';

test.for<[object, object | null]>([
  [
    { usedTokens: 300, contextWindow: 200 },
    { percentage: 1, totalTokens: 300 },
  ],
  [
    { costAmount: 2, costCurrency: ' usd ' },
    { percentage: 0, cost: { amount: 2, currency: 'USD' } },
  ],
  [{ costCurrency: 'usd' }, null],
  [{ usedTokens: -1 }, null],
  [{ usedTokens: 1, contextWindow: 0 }, null],
])('the usage report %j gives %j', ([report, expected]) => {
  expect({
    snapshot: createEngineContextUsageSnapshot({ ...report, observedAt: 1 }),
  }).toMatchObject({ snapshot: expected });
});

test('a stored snapshot loses what is invalid', () => {
  const counts = { percentage: 0.5, totalTokens: 1, maxTokens: 2, updatedAt: 1 };
  expect(normalizeContextUsageSnapshot({ ...counts, version: 2, cost: { amount: -1 } })).toEqual(
    counts,
  );
  expect(normalizeContextUsageSnapshot({ ...counts, maxTokens: -1 })).toBeNull();
});

test('a configuration change names the fields that differ', () => {
  expect(
    describeEngineConfigurationChange({ b: '1', c: '1' }, { a: '1', b: '1', c: '2' }).changes,
  ).toMatchObject([
    { field: 'a', beforePresent: false },
    { field: 'c', beforeHash: '1', afterHash: '2' },
  ]);
});

test('resume records are dropped by their importance', () => {
  const many = (count: number, stage: string) => Array.from({ length: count }, () => ({ stage }));
  const closing = { stage: 'acp.resume.http.phase', phase: 'host-close' };
  const fitted = fitResumeRecords([...many(40, 'acp.resume.http.phase'), closing]);
  expect([fitted.lines.length, fitted.lines.at(-1), fitted.lostCorrelation]).toEqual([
    32,
    JSON.stringify(closing),
    false,
  ]);
  const terminal = fitResumeRecords([closing, ...many(40, 'acp.resume.http.failed')]);
  expect([terminal.lines.length, terminal.lostCorrelation]).toEqual([40, true]);
});

test('only safe fields of the right process reach the log', () => {
  const read = (fields: object) => {
    const record = {
      diagnostic: 1,
      pid: 7,
      timestamp: new Date(5000),
      stage: 'open',
      prompt: 'Secret',
      ...fields,
    };
    return readRecord(JSON.stringify(record), { pid: 7, startedAtMs: 1000 });
  };
  expect(read({})).toEqual({ pid: 7, stage: 'open', atMs: 5000 });
  expect([read({ pid: 8 }), read({ timestamp: new Date(Date.now() + 60_000) })]).toEqual([
    undefined,
    undefined,
  ]);
  expect(
    buildPromptSuggestionDiagnosticFields(
      { turnId: 'turn', inputRevision: 2 },
      { reason: 'Free text', errorType: 'Secret', errorCode: 'lower' },
    ),
  ).toEqual({ turnId: 'turn', inputRevision: 2, errorType: 'OtherError' });
});
