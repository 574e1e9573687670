import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { getDatabase } from '../db/database.ts';
import {
  hasContextWindowDetails,
  normalizeContextUsageCost,
  normalizeContextUsageRuntimeScope,
  updateSubChatContextUsageSnapshot,
} from './context-usage.ts';
import { subChats } from './schema.ts';

test('a cost-only report keeps the stored context details', () => {
  openTestDatabase();
  const { subChatId } = createTestConversation();
  const update = (snapshot: Parameters<typeof updateSubChatContextUsageSnapshot>[1]) =>
    runWithTestIdentity(() => updateSubChatContextUsageSnapshot(subChatId, snapshot));
  update({ totalTokens: 900, maxTokens: 1000, updatedAt: 1 });
  update({ totalTokens: 0, maxTokens: 0, cost: { amount: 2 }, updatedAt: 2 });
  const row = getDatabase().select().from(subChats).where(eq(subChats.id, subChatId)).get();
  expect(JSON.parse(row?.ext ?? '{}').contextUsageSnapshot).toEqual({
    totalTokens: 900,
    maxTokens: 1000,
    cost: { amount: 2 },
    updatedAt: 2,
  });
});

test.each([
  [{}, false],
  [{ categories: [{ name: 'Tools', tokens: 0 }], gridRows: [[]], agents: [] }, false],
  [{ gridRows: [[{ isFilled: true, categoryName: '' }]] }, false],
  [{ gridRows: [[{ isFilled: true, categoryName: 'Tools' }]] }, true],
  [{ categories: [{ name: 'Tools', tokens: 1 }] }, true],
  [{ skills: { totalSkills: 1, skillFrontmatter: [] } }, true],
  [{ messageBreakdown: { toolCallsByType: [{}] } }, true],
])('%j has context window details: %s', (snapshot, hasDetails) => {
  expect(hasContextWindowDetails(snapshot)).toBe(hasDetails);
});

test('normalises the cost and the runtime scope that an engine reports', () => {
  expect(normalizeContextUsageCost({ amount: -1, currency: ' usd ' })).toEqual({ currency: 'USD' });
  expect(normalizeContextUsageCost({ amount: Infinity, currency: ' ' })).toBeUndefined();
  const scope = { hostSessionId: 'a', runtimeEpochId: 'b', harnessId: 'c', harnessSessionId: 'd' };
  expect(normalizeContextUsageRuntimeScope({ ...scope, more: 1 })).toEqual(scope);
  expect(normalizeContextUsageRuntimeScope({ ...scope, harnessId: 1 })).toBeUndefined();
});
