import { expect, it } from 'vitest';
import { resolveFrom } from './file-name.ts';
import {
  resolveFileViewers,
  sameFileViewerInstallation,
  type FileViewerCandidate,
} from './file-viewers.ts';
import { testAppViewer } from './test-viewers.ts';

const candidates: FileViewerCandidate[] = [
  { id: 'text', title: 'Text', extensions: [], fallback: true },
  { id: 'table', title: 'Table', extensions: ['csv', '.TSV'] },
  testAppViewer,
];

it.each([
  ['a.csv', undefined, 'sheets'],
  ['a.tsv', undefined, 'table'],
  ['a.notcsv', undefined, 'text'],
  ['a.csv', 'text', 'text'],
  ['a.tsv', 'sheets', 'unavailable'],
])('opens %s, with the viewer %s selected, in %s', (name, selected, expected) => {
  const choice = resolveFileViewers({ name }, candidates, selected);
  expect(choice.type === 'selected' ? choice.candidate.id : choice.type).toBe(expected);
});

it('tells installations apart by their revisions, and built-in viewers by their ids', () => {
  expect(sameFileViewerInstallation(testAppViewer, { ...testAppViewer, title: 'Other' })).toBe(
    true,
  );
  expect(
    sameFileViewerInstallation(testAppViewer, { ...testAppViewer, identityGeneration: 2 }),
  ).toBe(false);
  expect(sameFileViewerInstallation(undefined, { id: 'builtin', title: '', extensions: [] })).toBe(
    true,
  );
  expect(sameFileViewerInstallation(undefined, candidates[0])).toBe(false);
});

it.each([
  ['/desk/plans/a.md/..', '../charts/./b.png', '/desk/charts/b.png'],
  ['/desk', '/etc/b.png', '/etc/b.png'],
  [String.raw`C:\desk`, 'charts/b.png', String.raw`C:\desk\charts\b.png`],
])('resolves a link from %s', (folder, link, expected) => {
  expect(resolveFrom(folder, link)).toBe(expected);
});
