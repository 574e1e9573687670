import { expect, test } from 'vitest';
import { rewriteAnnotationReferences } from './annotation-payloads.ts';
import { validateUserMessageParts } from './cloud-message.ts';
import { serializeCloudResource } from './resource-selections.ts';
import { cloudWindowDraftSchema } from './window-draft.ts';

const ref = 'annotation-resource:r1';
const note = (fields: object = {}) => ({
  type: 'data-annotation',
  data: { schemaVersion: 1, annotationId: 'a', source: { ref }, ...fields },
});
const resource = (fields: object = { base64Data: 'QUJD' }) => ({
  type: 'data-annotation-resource',
  data: { id: 'r1', type: 'image', ...fields },
});
const description = { type: 'description', description: 'd' };
const notes = (count: number) =>
  Array.from({ length: count }, (_, index) =>
    note({ annotationId: String(index), source: description }),
  );
const capture = { version: 1, source: { name: 'Report' }, quote: 'q' };

test.each<[unknown]>([
  [[{ type: 'text', text: 'Hi' }, ...notes(10)]],
  [[note(), resource({ ref: 'cloud-attachment:7' })]],
])('the cloud takes %j', (parts) => {
  expect(validateUserMessageParts(parts).parts).toEqual(parts);
});

test.each<[string, unknown]>([
  ['ANNOTATION_BUDGET_EXCEEDED', notes(11)],
  ['ANNOTATION_BUDGET_EXCEEDED', [note({ source: description, comment: 'é'.repeat(50_000) })]],
  ['INVALID_PARTS', 'Hi'],
  ['INVALID_PARTS', [{ type: 'link', text: 'a', href: 'file:///etc/passwd' }]],
  ['UNSUPPORTED_PART', [{ type: 'text', text: 'Hi', editorBody: 'start' }]],
  ['UNSUPPORTED_PART', [{ type: 'data-image', data: {} }]],
  ['UNSUPPORTED_PART', [{ type: 'constructor' }]],
  ['UNSUPPORTED_CARRIER', [note(), resource({ filePath: '/a.png' })]],
  ['UNSUPPORTED_CARRIER', [note(), resource({ ref: 'https://example.com/a.png' })]],
  ['UNSUPPORTED_SOURCE', [note({ source: { ref: 'somewhere' } })]],
  ['METADATA_CONFLICT', [note({ capture, uiAnchor: { desktopCapture: 1 } }), resource()]],
  ['INVALID_PARTS', [note({ evidenceRefs: [{ id: 'e', ref }] }), resource()]],
])('%s', (code, parts) => {
  expect(() => validateUserMessageParts(parts)).toThrow(code);
});

test('the cloud gets all that the desktop knows of an annotation', () => {
  const target = { type: 'cell', value: { row: 1 }, sheet: 'B' };
  const message = validateUserMessageParts([note({ capture, target }), resource()]);
  const { annotations, resources } = message;
  const [sent] = rewriteAnnotationReferences(annotations, resources, new Map([['r1', 'cloud:9']]));
  expect(sent?.payload).toEqual({
    schemaVersion: 1,
    annotationId: 'a',
    source: { type: 'image', ref: 'cloud:9' },
    target: { type: 'cell', value: { row: 1, desktopTarget: target } },
    uiAnchor: { desktopCapture: capture, desktopSource: { ref } },
  });
  expect(() => rewriteAnnotationReferences(annotations, resources, new Map())).toThrow(
    'UNPREPARED_RESOURCE',
  );
});

test('mentioned resources stand where the selection says', () => {
  const tokens = [
    { kind: 'skill', invocationName: 'a#b', label: '' },
    { kind: 'expert_kit', invocationName: 'kit', label: 'Kit ' },
    { kind: 'expert_kit', invocationName: 'kit', label: 'Kit' },
    { kind: 'mcp', invocationName: 'mail', label: 'My\nmail' },
    { kind: 'mcp', invocationName: 'mail', label: 'Mail' },
  ].map(serializeCloudResource);
  expect(tokens).toEqual([
    undefined,
    undefined,
    '@[plugin:kit:Kit]',
    undefined,
    '@[mcp-server:mail:Mail]',
  ]);
});

test('a draft says which of its fields is wrong', () => {
  const draft = {
    draftId: 'd',
    draftRevision: 0,
    text: 'Hi',
    attachmentIds: ['7'],
    connectorIds: [],
    skillIds: [],
    userMessageParts: [{ type: 'text', text: 'Hi' }],
  };
  const wrongFields = (changes: object) =>
    cloudWindowDraftSchema
      .safeParse({ ...draft, ...changes })
      .error?.issues.map(({ path }) => path[0]);
  expect(wrongFields({})).toBeUndefined();
  expect(wrongFields({ thinkingLevel: 'high' })).toEqual(['thinkingLevel']);
  expect(wrongFields({ skillIds: ['a', 'a'] })).toEqual(['skillIds']);
  expect(wrongFields({ userMessageParts: [{ type: 'text', text: 'Ho' }] })).toEqual([
    'userMessageParts',
  ]);
  const materials = Array.from({ length: 51 }, (_, index) => String(index));
  expect(wrongFields({ attachmentIds: materials })).toEqual(['userMessageParts']);
  expect(wrongFields({ text: 'x'.repeat(5_000_000), userMessageParts: undefined })).toEqual([
    'text',
  ]);
});
