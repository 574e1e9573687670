import { expect, test } from 'vitest';
import type { MessagePart } from '#shared/messages/parts.ts';
import { annotationHistoryBodyText, getAnnotationHistoryProjection } from './history.ts';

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
