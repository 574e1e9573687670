import { expect, test } from 'vitest';
import { describeEngineConfigurationChange } from './configuration-change.ts';
import {
  createEngineContextUsageSnapshot,
  normalizeContextUsageSnapshot,
} from './context-usage.ts';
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

test('only safe fields of the right process reach the log', () => {
  expect(
    buildPromptSuggestionDiagnosticFields(
      { turnId: 'turn', inputRevision: 2 },
      { reason: 'Free text', errorType: 'Secret', errorCode: 'lower' },
    ),
  ).toEqual({ turnId: 'turn', inputRevision: 2, errorType: 'OtherError' });
});
