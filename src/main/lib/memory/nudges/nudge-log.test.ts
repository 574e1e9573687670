import { expect, test } from 'vitest';
import { closeDatabase } from '#main/lib/data/db/database.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import {
  getMemoryChart,
  getNudgeLogs,
  getNudgeStats,
  insertMemorySavedLog,
  insertNudgeLogs,
  type NudgeLogEntry,
  toPreview,
} from './nudge-log.ts';

const reflection: NudgeLogEntry = {
  type: 'reflection_memory_completed',
  reviewType: 'reflection',
  title: 'Tidied up',
  preview: null,
  awarenessTarget: 'memory',
  subChatId: null,
  reviewId: 'review-1',
  durationMs: 5,
  isError: false,
  errorMessage: null,
};
const saved = { title: '[add] x', preview: 'x', awarenessTarget: 'user', reviewId: null };

test('the journal is paged and counted per identity, and leaves out what changed nothing', () => {
  openTestDatabase();
  const { subChatId } = createTestConversation({ owner: 'other' });
  runWithTestIdentity(() => insertNudgeLogs([reflection]), 'other');
  runWithTestIdentity(() => {
    insertNudgeLogs([]);
    insertNudgeLogs([reflection, { ...reflection, type: 'reflection_memory_no_change' }]);
    insertNudgeLogs([{ ...reflection, type: 'reflection_memory_error', isError: true }]);
    insertMemorySavedLog({ ...saved, subChatId: null });
    expect(() => insertMemorySavedLog({ ...saved, subChatId })).toThrow('IDENTITY');
    expect(getNudgeLogs()).toMatchObject({ total: 3, logs: [{}, {}, {}] });
    expect(getNudgeLogs({ excludeInactive: false, limit: 1, offset: 1 })).toMatchObject({
      total: 4,
      logs: [{ type: 'reflection_memory_error' }],
    });
    expect(getNudgeStats()).toEqual({ saved: 1, reflections: 3, reviews: 0, errors: 1 });
    const chart = getMemoryChart(3);
    expect(chart.map(({ saved: count }) => count)).toEqual([0, 0, 1]);
    expect(chart[0]!.date).toMatch(/^\d{4}-\d{2}-\d{2}$/);
  });
});

test('a journal that cannot be written fails nobody', () => {
  openTestDatabase();
  closeDatabase();
  expect(() => insertNudgeLogs([reflection])).not.toThrow();
});

test('a quotation does not end in half an emoji', () => {
  expect(toPreview(` ${'a'.repeat(199)}😀`)).toBe('a'.repeat(199));
});
