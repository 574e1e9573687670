import { expect, it } from 'vitest';
import { extractAnnotationSubmission } from '#shared/messages/annotations/submission.ts';
import { emptyDraft } from '../composer/draft.ts';
import { buildMessageParts, draftOfMessage } from '../composer/message-parts.ts';
import { AnnotationSourceResolver } from '../conversation/annotation-source.ts';
import { createAnnotationStore } from './annotation-store.ts';
import { PreviewReferenceStore } from './preview-reference-store.ts';
import { recordOf, sourceOfFile, type PreviewReference } from './reference.ts';
import { findQuotedSpan } from './source-text-adapter.ts';

const mark: PreviewReference = {
  id: 'one',
  source: sourceOfFile('/desk/a.md'),
  target: { kind: 'text', referenceSpace: 'source-text', start: 4, quote: 'May' },
  comment: 'Later',
};

function createStore(reference = mark): PreviewReferenceStore {
  let records = [recordOf(structuredClone(reference))];
  const store = createAnnotationStore({
    read: () => records,
    save: (_name, next) => void (records = next),
  });
  return new PreviewReferenceStore({ locate: (location) => ({ store, location }) });
}

it('sends marks as valid annotations, and restores them for editing', () => {
  const point = {
    ...mark,
    id: 'two',
    target: { kind: 'point', x: 0.5, y: 0 },
    comment: '',
  } as const;
  const annotations = [mark, point].map((reference) => recordOf(reference));
  const parts = buildMessageParts({ ...emptyDraft, annotations });
  expect(extractAnnotationSubmission(parts).annotations).toHaveLength(2);
  expect(draftOfMessage(parts).annotations).toEqual(annotations);
});

it('refuses edits that are not based on the stored version', async () => {
  const store = createStore();
  const [base, records] = [store.read('a'), store.readRecords('a')];
  const edited = [{ ...mark, comment: 'Mine' }];
  await store.setReferences('a', [mark], [mark]);
  await expect(store.setReferences('a', edited, [mark])).rejects.toThrow(
    'not a confirmed material version',
  );
  await expect(store.setReferences('a', [mark, mark])).rejects.toThrow('Invalid preview reference');
  await expect(store.saveComment('a', mark, '')).rejects.toMatchObject({ code: 'NOT_FOUND' });
  await store.saveComment('a', records[0]!, 'Theirs');
  await expect(store.setReferences('a', edited, base)).rejects.toThrow(
    'Preview changed before its edit',
  );
  await expect(store.removeReferences('a', ['one'], records)).rejects.toMatchObject({
    code: 'VERSION_CONFLICT',
  });
  await expect(store.removeReferences('a', ['one'], [])).rejects.toThrow(
    'removal base is not confirmed',
  );
  expect(store.readRecords('a')).toMatchObject([{ version: 2, annotation: { comment: 'Theirs' } }]);
  await store.removeReferences('a', ['one', 'one', 'unknown']);
  expect(store.read('a')).toEqual([]);
});

it('keeps the file type and the captured picture when a source changes', async () => {
  const kept = { fileType: 'md', previewImageDataUrl: 'data:old' };
  const store = createStore({ ...mark, source: { ...mark.source, ...kept } });
  await store.updateSource('a', {
    id: mark.source.id,
    name: 'b.md',
    previewImageDataUrl: 'data:new',
  });
  expect(store.read('a')[0]?.source).toEqual({ ...mark.source, ...kept, name: 'b.md' });
});

it('is not active if it was removed while its owner answered', async () => {
  const store = createStore();
  store.owners.set('one', { active: true, getActiviteStatus: () => true });
  expect(await store.getActiviteStatus('a', 'one')).toBe(true);
  const getActiviteStatus = () => store.removeReferences('a', ['one']).then(() => true);
  store.owners.set('one', { active: true, getActiviteStatus });
  expect(await store.getActiviteStatus('a', 'one')).toBe(false);
});

it('finds a quote only where the text still holds it', () => {
  expect(findQuotedSpan('Sow May', mark.target)).toEqual({ from: 4, to: 7 });
  expect(findQuotedSpan('Sow in May', mark.target)).toBeUndefined();
});

it('opens only the latest source, and reports one that is unavailable', async () => {
  const events: unknown[] = [];
  const resolver = new AnnotationSourceResolver({
    isMounted: () => true,
    getOpenItem: () => undefined,
    findLocalReference: async (path) => ({ id: path, path, canPreview: true }),
    open: ({ path }) => events.push(path),
    onFailure: (error) => events.push(String(error)),
  });
  const sources = [mark.source, sourceOfFile('/b.md')];
  await Promise.all(sources.map((source) => resolver.resolveAnnotationSource({ ...mark, source })));
  await resolver.resolveAnnotationSource({ ...mark, source: { id: 'elsewhere' } });
  expect(events).toEqual(['/b.md', 'Error: Annotation source unavailable']);
});
