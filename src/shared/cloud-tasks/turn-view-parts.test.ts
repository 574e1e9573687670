import { expect, test } from 'vitest';
import { turnViewPartSchema } from './turn-view-parts.ts';

const call = {
  type: 'tool-invocation',
  partId: 'p',
  toolCallId: 't',
  toolName: 'Write',
  state: 'success',
};
const evidence = { evidenceId: 'e', resourceId: 'r' };
const annotation = {
  type: 'annotation',
  partId: 'p',
  data: { schemaVersion: 1, annotationId: 'a', source: { type: 'description', description: 'd' } },
};
const link = {
  type: 'artifact-link',
  partId: 'p',
  eventData: {
    resourceType: 'document',
    resourceId: 'r',
    targetUrl: 'https://example.com/d',
    _meta: { tool_call_id: 't' },
  },
};
const submitted = { phase: 'submitted', taskId: 'j', filename: 'a.png' };

test.each<[boolean, object]>([
  [true, { type: 'text', partId: 'p', text: 'Hello' }],
  [false, { type: 'text', partId: 'p', text: 'Hello', more: 1 }],
  [false, { type: 'text', text: 'Hello' }],
  [true, { ...call, awarenessFile: 'memory/2026-01-31.md' }],
  [true, { ...call, awarenessFile: 'memory/daily.md' }],
  [false, { ...call, awarenessFile: 'notes/daily.md' }],
  [false, { ...call, resourceUsage: { kind: 'skill', name: '' } }],
  [false, { ...call, resourceUsage: { kind: 'skill', name: 'pdf', tool: 'x'.repeat(257) } }],
  [true, { ...call, mediaJob: { ...submitted, expectedCount: 2 } }],
  [false, { ...call, mediaJob: { ...submitted, filenames: [] } }],
  [false, { ...call, mediaJob: { phase: 'waiting', taskId: 'j', expectedCount: 2 } }],
  [true, { ...annotation, evidenceResources: Array(128).fill(evidence) }],
  [false, { ...annotation, evidenceResources: Array(129).fill(evidence) }],
  [false, { ...annotation, data: { ...annotation.data, annotationId: '' } }],
  [false, { type: 'resource', partId: 'p', resourceId: 'r', name: 'a', presentation: 'pdf' }],
  [true, { ...link, createdAt: '2026-01-31T10:00:00+08:00' }],
  [false, { ...link, createdAt: '2026-01-31T10:00:00' }],
  [false, { type: 'source-reference', partId: 'p', source: { kind: 'other-chat' } }],
])('%s: %j', (isValid, part) => {
  expect(turnViewPartSchema.safeParse(part).success).toBe(isValid);
});
