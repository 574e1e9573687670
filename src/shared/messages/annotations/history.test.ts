import { expect, test } from 'vitest';
import type { MessagePart } from '#shared/messages/parts.ts';
import {
  annotationHistoryBodyText,
  annotationOtherParts,
  getAnnotationHistoryProjection,
} from './history.ts';
import { sealAnnotationInput } from './input.ts';

const text: MessagePart = { type: 'text', text: 'Is *this* right?' };
const file: MessagePart = {
  type: 'data-file',
  data: { filePath: '/a.csv', filename: 'a.csv', base64Data: 'QUJD' },
};
const pasted: MessagePart = { type: 'pasted-text-content', text: 'Pasted' };
const annotation: MessagePart = {
  type: 'data-annotation',
  data: {
    schemaVersion: 1,
    annotationId: 'a',
    source: { type: 'description', description: 'Row 3' },
    comment: 'Too <high>',
  },
};

test('an annotated message is read again with what it was about', () => {
  const read = (parts: MessagePart[]) =>
    getAnnotationHistoryProjection({ role: 'user', parts, metadata: {} });
  const history = read([text, file, pasted, annotation])!;
  expect(history).toMatchObject({ bodyParts: [text], otherParts: [file, pasted] });
  expect(history.literalText).toMatch(/^历史批注快照[^]*\\u003chigh\\u003e/);
  const body = annotationHistoryBodyText(history.bodyParts, history.otherParts);
  expect(body).toBe(
    'Is *this* right?\n\nHistorical attachment reference: ' +
      '{"type":"data-file","filename":"a.csv","filePath":"/a.csv"}\n\nPasted',
  );
  expect(read([text, file])).toBeNull();
  const damaged = { ...annotation, data: { annotationId: 'b', source: {} } } as MessagePart;
  expect(read([damaged, annotation])?.literalText).toContain('Row 3');
});

test('an approved message is read again as it was approved', () => {
  const material = {
    id: 'm',
    type: 'file' as const,
    mediaType: 'text/csv',
    filePath: '/a.csv',
    workspaceRoot: '/',
    relativePath: 'a.csv',
    fileVersion: '1',
    sizeBytes: 3,
  };
  const capture = { version: 1, source: { name: 'version' }, quote: 'version 1' };
  const seal = (projection: Parameters<typeof sealAnnotationInput>[0]['projection']) =>
    sealAnnotationInput(
      { sources: [], projection, materials: [material], materialKeys: ['m'] },
      JSON.stringify,
    );
  const structured = seal({
    mode: 'structured',
    bodyParts: [{ type: 'text', text: 'Body' }],
    value: { materials: [], annotations: [{ capture }] },
  });
  const parts = [text, file, pasted, annotation];
  expect(annotationOtherParts({ parts }, structured)).toEqual([pasted]);
  const replacement = seal({ mode: 'replacement', text: 'Instead' });
  expect(
    getAnnotationHistoryProjection({
      role: 'user',
      parts,
      metadata: { annotationInput: replacement },
    }),
  ).toEqual({ bodyParts: [{ type: 'text', text: 'Instead' }], otherParts: [], literalText: '' });
});
