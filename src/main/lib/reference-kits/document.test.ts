import { expect, it } from 'vitest';
import {
  buildPersonalReferenceKitDocument,
  markReferenceKitDocumentUsed,
  readReferenceKitDocument,
  renameReferenceKitDocument,
  writeReferenceKitDocument,
} from './document.ts';

const publishedAt = '2026-05-01T08:00:00.000Z';
const later = '2026-05-02T09:30:00.000Z';
const input = {
  name_display: '夏季连衣裙',
  version: '1.0.0',
  description: 'Soft light: "no flash"\nlast_used_at: never',
  markdown: '# Dresses\n\n---\n\n![](assets/a.png)\n',
};

function buildDocument(changes: Partial<typeof input> & Record<string, unknown> = {}): string {
  const meta = {
    name: 'dresses',
    publishedAt,
    resources: [{ path: 'assets/a.png', file_name: 'a.png', file_size: '12' }],
    covers: [],
  };
  return buildPersonalReferenceKitDocument({ ...input, ...changes }, meta);
}

it('writes a new kit that reads back as it was given', () => {
  const raw = buildDocument({ recommended_prompt: '', input_suggestions: [] });
  expect(raw).toContain('\nschema: "reference-kit/v1"\nname: "dresses"\n');
  const doc = readReferenceKitDocument(raw, 'dresses');
  expect(doc).toMatchObject({ markdown: input.markdown, dirName: 'dresses', nameMismatch: false });
  expect(doc.frontmatter).toEqual({
    schema: 'reference-kit/v1',
    name: 'dresses',
    name_display: input.name_display,
    version: '1.0.0',
    description: input.description,
    created_at: publishedAt,
    updated_at: publishedAt,
    revision: 1,
    ext: {
      source: 'personal',
      resources: [{ path: 'assets/a.png', file_name: 'a.png', file_size: '12' }],
      covers: [],
      last_used_at: null,
    },
  });
  expect(() => buildDocument({ version: 'newest' })).toThrow('invalidInput');
});

it('keeps texts with any characters, in a frontmatter of any length', () => {
  const { frontmatter } = readReferenceKitDocument(buildDocument(), 'dresses');
  const texts = [
    '\u2028 \u0085\u00a0',
    '- a: b # c',
    '"\\n\\"',
    '\t\r\n',
    '',
    '0x10',
    'null',
    '{}',
  ];
  const suggestions = Array.from({ length: 400 }, (_, index) => ({
    name: texts[index % texts.length]!,
    description: `${'x'.repeat(100)}${texts[index % texts.length]}`,
  }));
  const ext = {
    ...frontmatter.ext,
    input_suggestions: suggestions,
    tags: texts,
    later: { a: [[]] },
  };
  const changed = { ...frontmatter, ext };
  const raw = writeReferenceKitDocument(changed, '');
  expect(readReferenceKitDocument(raw, 'dresses')).toMatchObject({
    frontmatter: changed,
    markdown: '',
  });
  // A control character needs the YAML library to read it, and undefined values do not survive at all.
  const bell = { ...frontmatter, description: '\u0007' };
  expect(readReferenceKitDocument(writeReferenceKitDocument(bell, ''), '').frontmatter).toEqual(
    bell,
  );
  expect(() => writeReferenceKitDocument({ ...frontmatter, name_en: undefined }, '')).toThrow(
    'saveFailed',
  );
});

it('reads what people have written by hand, but nothing that is invalid or endless', () => {
  const byHand = buildDocument()
    .replace('name: "dresses"', "# my kit\nname: 'dresses'")
    .replace('  covers: []\n', '  covers: [{path: assets/a.png}]\n')
    .replaceAll('\n', '\r\n');
  expect(readReferenceKitDocument(byHand, 'other')).toMatchObject({
    nameMismatch: true,
    frontmatter: { name: 'dresses', ext: { covers: [{ path: 'assets/a.png' }] } },
  });
  const invalid = [
    '',
    '# Only a text',
    buildDocument().replace('reference-kit/v1', 'reference-kit/v2'),
    buildDocument().replace('revision: 1', 'revision: 1\nrevision: 2'),
    `---\nname: ${'['.repeat(100_000)}\n---\n`,
    `---\n${Array.from({ length: 3000 }, (_, depth) => `${' '.repeat(depth)}a:\n`).join('')}---\n`,
  ];
  for (const raw of invalid) {
    expect(() => readReferenceKitDocument(raw, 'dresses')).toThrow('readFailed');
  }
});

it('changes only the time of the last use, whoever wrote the document', () => {
  const raw = buildDocument();
  const used = markReferenceKitDocumentUsed(raw, later);
  expect(used).toBe(raw.replace('last_used_at: null', `last_used_at: "${later}"`));
  expect(markReferenceKitDocumentUsed(used, publishedAt)).toContain(
    `last_used_at: "${publishedAt}"`,
  );

  const inline = raw.replace(/\next:\n[^]*?\n---\n/, () => {
    return '\next: {source: personal, resources: [], last_used_at: null}\n---\n';
  });
  const rewritten = readReferenceKitDocument(
    markReferenceKitDocumentUsed(inline, later),
    'dresses',
  );
  expect(rewritten).toMatchObject({
    markdown: input.markdown,
    frontmatter: { revision: 1, updated_at: publishedAt, ext: { last_used_at: later } },
  });
  expect(() => markReferenceKitDocumentUsed('no document', later)).toThrow('saveFailed');
});

it('renames a personal kit and counts the revision', () => {
  const names = { nameDisplay: 'Dresses 2', description: '' };
  const renamed = renameReferenceKitDocument(buildDocument(), names, later);
  expect(readReferenceKitDocument(renamed, 'dresses')).toMatchObject({
    markdown: input.markdown,
    frontmatter: {
      name: 'dresses',
      name_display: 'Dresses 2',
      description: '',
      revision: 2,
      created_at: publishedAt,
      updated_at: later,
    },
  });
  const market = buildDocument().replace(
    /source: "personal"\n {2}resources:\n.*\n.*\n.*\n/,
    'source: "market"\n  resources: []\n',
  );
  expect(() => renameReferenceKitDocument(market, names, later)).toThrow('invalidInput');
});
