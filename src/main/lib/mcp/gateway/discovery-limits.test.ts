import { expect, test } from 'vitest';
import { finalizeLazyMcpBatch, MAX_LAZY_MCP_BATCH_RESULT_BYTES } from './discovery-limits.ts';

const entry = (status: string, share: number) => ({
  toolName: 'tool',
  status,
  description: 'x'.repeat(MAX_LAZY_MCP_BATCH_RESULT_BYTES * share),
});

test('a batch gives up its largest details first, and fails if that is not enough', () => {
  const tools = [
    entry('ok', 0.25),
    { toolName: 'tool', status: 'budget_exceeded', message: 'Request separately.' },
    entry('ok', 0.5),
  ];
  expect(finalizeLazyMcpBatch([entry('ok', 0.25), entry('ok', 0.75), entry('ok', 0.5)])).toEqual({
    content: [{ type: 'text', text: JSON.stringify({ tools }) }],
  });
  expect(finalizeLazyMcpBatch([entry('failed', 2)]).isError).toBe(true);
});
