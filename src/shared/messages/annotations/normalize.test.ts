import { expect, it, vi } from 'vitest';
import type { MessagePart } from '../parts.ts';
import { collectAnnotationDisplayEntries } from './display.ts';
import { getAnnotationHistoryProjection } from './history.ts';
import { normalizeUserMessageAnnotationParts } from './normalize.ts';
import { extractAnnotationSubmission } from './submission.ts';
import { isSafeLegacyAnnotation, partSchema } from './validate-part.ts';

const ref = 'annotation-resource:photo';
const part = (type: string, data: unknown) => ({ type, data }) as MessagePart;
const note = (fields: object = {}) =>
  part('data-annotation', {
    schemaVersion: 1,
    annotationId: 'a',
    source: { type: 'image', ref },
    ...fields,
  });
const photo = (fields: object = {}) =>
  part('data-annotation-resource', {
    id: 'photo',
    type: 'image',
    filePath: '/photo.png',
    ...fields,
  });
const legacy = (annotationId: string) =>
  part('data-annotation', { schemaVersion: 1, annotationId, resource: { ref: 'report.pdf' } });

it('passes on a message whose annotations and resources fit together', () => {
  const parts = [note(), photo(), legacy('b')];
  expect(normalizeUserMessageAnnotationParts(parts)).toEqual(parts);
});

it.each([
  ['resource_media_reference', [note({ source: { type: 'file', ref: '/a.txt' } })]],
  [
    'evidence_identity',
    [
      note({
        evidenceRefs: [
          { id: 'e', ref },
          { id: 'e', ref },
        ],
      }),
      photo(),
    ],
  ],
  ['annotation_identity', [note(), photo(), legacy('a')]],
  ['annotation_shape', [note({ source: null })]],
])('refuses a message with %s', (code, parts) => {
  expect(() => normalizeUserMessageAnnotationParts(parts)).toThrow(
    expect.objectContaining({ code }),
  );
});

it('refuses what JSON would not preserve, without running getters', () => {
  const get = vi.fn<() => string>(() => 'changing');
  const withGetter = <Value extends object>(value: Value) =>
    Object.defineProperty(value, 'comment', { get, enumerable: true });
  for (const uiAnchor of [
    withGetter({}),
    { [Symbol('key')]: 1 },
    { list: Object.assign([1], { more: 2 }) },
  ]) {
    expect(() => extractAnnotationSubmission([note({ uiAnchor }), photo()])).toThrow(
      'invalid_annotation_json',
    );
  }
  expect([legacy('a'), withGetter(legacy('a')), note()].map(isSafeLegacyAnnotation)).toEqual([
    true,
    false,
    false,
  ]);
  expect(get).not.toHaveBeenCalled();
});

it('reports a malformed part as a schema issue that names the field', () => {
  const schema = partSchema('data-annotation-resource');
  expect(schema.safeParse(photo()).success).toBe(true);
  expect(schema.safeParse(note()).success).toBe(false);
  expect(schema.safeParse(photo({ size: -1 })).error?.issues).toMatchObject([
    {
      params: {
        annotationInputError: { code: 'invalid_annotation_resource', path: 'part.data.size' },
      },
    },
  ]);
});

it('shows what is usable in a damaged message', () => {
  const old = photo({ filePath: 'relative.png', filename: 'Holiday' });
  const parts = [legacy('a'), part('data-annotation', {}), note({ annotationId: 'b' }), old];
  expect(collectAnnotationDisplayEntries(parts)).toMatchObject([
    { partIndex: 0, number: 1, label: '1. report.pdf' },
    { partIndex: 2, number: 2, label: '2. Holiday' },
  ]);
});

it('keeps the annotations of a blocked message out of the history', () => {
  const metadata = { promptApproval: { blocked: true } };
  expect(
    getAnnotationHistoryProjection({ role: 'user', parts: [legacy('a')], metadata }),
  ).toBeNull();
});
