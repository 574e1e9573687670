import { expect, test } from 'vitest';
import type { MessagePart } from '#shared/messages/parts.ts';
import { indexArtifactParts, normalizeArtifactLinkHistoryPart } from './artifact-links.ts';
import {
  extractAssistantTextArtifactPaths,
  getArtifactRelativePath,
  getDisplayPath,
  normalizeArtifactPathLexically,
  resolveExplicitArtifactPath,
} from './artifact-paths.ts';
import { extractExternalArtifactReferences } from './external-references.ts';
import { extractArtifacts } from './extract-artifacts.ts';
import {
  parseBashFileTransferCommand,
  parseBashMoveCandidates,
  parseTransferSegment,
} from './file-transfers.ts';
import {
  ARTIFACT_PUBLICATION_META_KEY,
  ARTIFACT_PUBLICATION_STRUCTURED_KEY,
  extractCanonicalMediaTaskPaths,
  readArtifactPublicationEntries,
  toArtifactPublicationFromEngineToolArtifacts,
} from './publications.ts';
import {
  extractBashCommandArtifactPaths,
  extractBashOutputArtifactPaths,
  projectBashResult,
} from './shell-results.ts';
import { isPresentArtifactTool } from './tool-names.ts';

test('normalises and shortens POSIX, drive and UNC paths', () => {
  const cases = {
    'C:\\work\\..\\..\\out.txt': 'C:/out.txt',
    'C:a/../..': 'C:..',
    '//srv/share/../x': '//srv/share/x',
    '\\\\srv\\share\\a': '//srv/share/a',
    'a/..': '.',
    '/../x': '/x',
    '../../x': '../../x',
    ' /a//./b/ ': '/a/b',
    '': '',
  };
  for (const [path, normal] of Object.entries(cases)) {
    expect(normalizeArtifactPathLexically(path, '/')).toBe(normal);
  }
  expect(normalizeArtifactPathLexically('C:\\a/b')).toBe('C:\\a\\b');
  expect(getArtifactRelativePath('c:\\Work\\A\\b.txt', 'C:/work/')).toBe('A/b.txt');
  expect(getArtifactRelativePath('/work/a', '/work/a')).toBe('a');
  expect(getArtifactRelativePath('/work2/a', '/work')).toBeNull();
  expect(getArtifactRelativePath('/a', '/')).toBe('a');
  expect(getDisplayPath('/home/u/proj/src/main.py', '/workspace')).toBe('src/main.py');
  expect(getDisplayPath('/workspace/a.md', '/workspace')).toBe('a.md');
  expect(getDisplayPath('/a.md', '')).toBe('/a.md');
});

test('resolves local file URLs and rejects others', () => {
  const cases: [unknown, string | null][] = [
    ['file://server/share/r.docx', '//server/share/r.docx'],
    ['file://localhost/tmp/r%20s.docx', '/tmp/r s.docx'],
    ['file:///C:/r.docx', 'C:/r.docx'],
    ['local-file:///tmp/%E6%8A%A5.md', '/tmp/报.md'],
    ['computer:///tmp/%', null],
    ['https://a.example/b.md', null],
    ['b.md', null],
    [undefined, null],
  ];
  for (const [value, path] of cases) expect(resolveExplicitArtifactPath(value)).toBe(path);
  const answer =
    'See [it](file:///a/b.md), file:///a/b.md. Or file:///%? [New](file:///a/c%20(1).md) (file:///a/d.md)。';
  expect(extractAssistantTextArtifactPaths(answer)).toEqual(['/a/b.md', '/a/c (1).md', '/a/d.md']);
});

test('parses move and copy commands', () => {
  const move = (sourcePath: string, destinationPath: string) => ({
    operation: 'mv',
    sourcePath,
    destinationPath,
  });
  const line = 'cd /tmp && mv a.txt b.txt';
  expect(parseBashFileTransferCommand(line, '/home/u')).toEqual(move('/tmp/a.txt', '/tmp/b.txt'));
  expect(parseBashMoveCandidates(line, '/home/u')).toEqual([move('/tmp/a.txt', '/tmp/b.txt')]);
  expect(parseBashMoveCandidates(`echo 'a;b' ; mv -f "my file" y\\ z`, '/w')).toEqual([
    move('/w/my file', '/w/y z'),
  ]);
  for (const refused of ['mv $SRC out/', 'mv *.md out', "mv 'a b", 'mv a b\\', 'cp a b']) {
    expect(parseBashMoveCandidates(refused, '/w')).toEqual([]);
  }
  expect(parseBashMoveCandidates('mv a b\n'.repeat(40), '/w')).toHaveLength(32);
  expect(parseTransferSegment('git mv a b')).toEqual(move('a', 'b'));
  expect(parseTransferSegment('Copy-Item -Destination b -Path "C:\\a b"')).toEqual({
    operation: 'cp',
    sourcePath: 'C:\\a b',
    destinationPath: 'b',
  });
  expect(parseTransferSegment('copy a b')?.operation).toBe('cp');
  expect(parseTransferSegment('cpio a b')).toBeNull();
});

test('a file that an answer removed again is none of its files, until another answer makes it anew', () => {
  const card = (path: string, artifactId: string, metadata: { isRemoved?: true }): MessagePart => ({
    type: 'artifact',
    state: 'output-available',
    artifactId,
    disposition: 'unknown',
    mediaType: 'image',
    path,
    metadata,
  });
  const answer = (...parts: MessagePart[]) => ({ role: 'assistant', parts });
  const first = answer(
    tool('Write', { file_path: '/w/draft.md', content: '' }),
    card('/w/draft.md', '1', { isRemoved: true }),
    card('/w/page.png', '2', { isRemoved: true }),
    tool('Bash', { command: 'rm page.png' }, { stdout: 'Saved to /w/page.png' }),
    card('/w/report.docx', '3', {}),
  );
  const read = (...messages: (typeof first)[]) =>
    extractArtifacts(messages, {
      repoRoot: '',
      isPresentTool: isPresentArtifactTool,
    }).artifacts.map(({ name }) => name);
  expect(read(first)).toEqual(['report.docx']);
  expect(read(first, answer(card('/w/page.png', '4', {})))).toEqual(['report.docx', 'page.png']);
});

test('finds written files in scripts and command output', () => {
  const script = `python -c "import x; out_path = r'/w/b.xlsx'; x.save('/w/a.docx'); x.save('c.docx')"`;
  expect(extractBashCommandArtifactPaths(script)).toEqual(['/w/a.docx', '/w/b.xlsx']);
  expect(extractBashCommandArtifactPaths("output = '/w/b.xlsx'")).toEqual([]);
  expect(
    extractBashOutputArtifactPaths(
      'cd out && make',
      'Saved to "my report.pdf"\nCreated: a.csv.\nwrote /x/b.md, c.md\nNothing here',
      '/w',
    ),
  ).toEqual(['/w/out/my report.pdf', '/w/out/a.csv', '/x/b.md']);
  expect(projectBashResult(['a', 'b'])).toEqual({ exitCode: null, resultText: 'a\nb' });
  expect(projectBashResult({ metadata: { exit: 2 }, output: '', stdout: 'x' })).toEqual({
    exitCode: 2,
    resultText: 'x',
  });
});

test('reads the publications of tools, engines and applications', () => {
  const publish = (artifacts: unknown[], version = 1) => ({
    _meta: { [ARTIFACT_PUBLICATION_META_KEY]: { version, artifacts } },
  });
  expect(readArtifactPublicationEntries(publish([{ uri: '/a' }, 7]))).toEqual([{ uri: '/a' }]);
  expect(readArtifactPublicationEntries(publish([{}, {}]), 1)).toEqual([]);
  expect(readArtifactPublicationEntries(publish([{}], 2))).toEqual([]);
  expect(readArtifactPublicationEntries({ ...publish([{}]), isError: true })).toEqual([]);
  expect(readArtifactPublicationEntries({ content: [] })).toBeUndefined();
  const structuredContent = {
    [ARTIFACT_PUBLICATION_STRUCTURED_KEY]: { version: 1, artifacts: [{ uri: '/b' }] },
  };
  expect(readArtifactPublicationEntries({ structuredContent })).toEqual([{ uri: '/b' }]);

  const listed = [{ workspacePath: 'out/a.png', kind: 'image', sizeBytes: 5 }, { title: 'Lost' }];
  const resolve = ({ workspacePath: path }: Record<string, unknown>) =>
    typeof path === 'string' ? `/w/${path}` : undefined;
  expect(toArtifactPublicationFromEngineToolArtifacts(listed, resolve)).toEqual([
    {
      uri: '/w/out/a.png',
      mediaType: 'image',
      fileName: 'a.png',
      metadata: { sizeBytes: 5, engineKind: 'image' },
    },
  ]);

  expect(
    extractCanonicalMediaTaskPaths('{"files":["/a.png",{"file_path":"file:///b.png"},"c.png"]}'),
  ).toEqual(['/a.png', '/b.png']);
});

test('reads external references from page-context blocks', () => {
  const resource = { resourceType: 'doc', resourceId: '1', targetUrl: 'https://a.example/1' };
  const block = (resources: string): string =>
    `<nuvikwork-page-context>\nNot trusted.\nResources: ${resources}\n</nuvikwork-page-context>`;
  const text = `Hi ${block(JSON.stringify([resource, {}]))} ${block('[')} ${block(JSON.stringify([resource]))}`;
  expect(extractExternalArtifactReferences(text)).toEqual([resource, resource]);
  expect(extractExternalArtifactReferences(`Resources: ${JSON.stringify([resource])}`)).toEqual([]);
});

function tool(toolName: string, input: object, output: unknown = {}): MessagePart {
  return {
    type: `tool-${toolName}`,
    toolCallId: 'call',
    toolName,
    state: 'output-available',
    input,
    output,
  };
}

test("tracks a turn's files across writes, edits and moves", () => {
  const report = '/w/reports/q3.md';
  const write = (content: string) => ({ file_path: report, content });
  const edit = (before: string, after: string): object => ({
    file_path: report,
    old_string: before,
    new_string: after,
  });
  const parts = [
    tool('Write', write('Draft'), { filePath: report, type: 'create' }),
    tool('Write', write('# Q3\nOne\nTwo\n'), { filePath: report, type: 'update' }),
    tool('Edit', edit('One', 'Eins')),
    tool('Edit', { ...edit('x', 'y'), file_path: '/w/old.txt' }),
    tool('Bash', { command: 'cd /w && mv reports archive' }, { exitCode: 0, stdout: '' }),
    tool('Bash', { command: 'cp /w/archive/q3.md /w' }, { exitCode: 1, stdout: '' }),
    tool('mcp__nk-builtin__nuvikwork_file_present_files', {
      files: [{ path: '/w/archive/q3.md' }],
    }),
    { type: 'text', text: 'See file:///w/archive/notes.md and file:///etc/passwd' } as const,
  ];
  const { artifacts, presentedPaths } = extractArtifacts([{ role: 'assistant', parts }], {
    repoRoot: '/w',
    allowedDirectories: ['/w'],
    isPresentTool: isPresentArtifactTool,
    requireWriteToolSuccess: true,
    presentedRelativePathRoot: '/w/archive',
  });
  expect(artifacts).toEqual([
    {
      filePath: '/w/old.txt',
      displayPath: 'old.txt',
      name: 'old.txt',
      kind: 'changed',
      source: 'host-derived',
      additions: 1,
      deletions: 1,
      isNew: false,
    },
    {
      filePath: '/w/archive/q3.md',
      displayPath: 'archive/q3.md',
      name: 'q3.md',
      kind: 'changed',
      source: 'host-derived',
      additions: 3,
      deletions: 0,
      isNew: true,
      relativePath: 'q3.md',
    },
    {
      filePath: '/w/archive/notes.md',
      displayPath: 'archive/notes.md',
      name: 'notes.md',
      kind: 'file',
      source: 'text',
      isNew: false,
      relativePath: 'notes.md',
    },
  ]);
  expect(presentedPaths).toEqual(['/w/archive/q3.md']);
});

test('keeps valid stored link cards and drops inconsistent ones', () => {
  const eventData = {
    resourceType: 'doc',
    resourceId: '1',
    targetUrl: 'https://a.example/1',
    _meta: { tool_call_id: 'call' },
  };
  const part = {
    type: 'artifact-link',
    artifactId: 'link',
    sourceToolCallId: 'call',
    eventData,
    state: 'output-available',
  };
  const legacy = { ...eventData, _meta: { tool_call_id: 'call', artifact_id: 'link' } };
  const read = (changes: object) => normalizeArtifactLinkHistoryPart({ ...part, ...changes });
  expect(read({ createdAt: 'yesterday', other: 1 })).toEqual(part);
  expect(read({ eventData: legacy })).toEqual({
    ...part,
    eventData: { ...eventData, sessionUpdate: 'duxo_file_msg' },
  });
  for (const broken of [
    { eventData: legacy, artifactId: 'another' },
    { sourceToolCallId: 'another' },
    { state: 'input-available' },
    { eventData: { ...eventData, targetUrl: 'https://me:secret@a.example/' } },
  ]) {
    expect(read(broken)).toBeUndefined();
  }
  const childRun = { id: 'run', name: 'Agent', status: 'done' };
  const link = read({})!;
  const index = indexArtifactParts([
    tool('Read', {}),
    tool('Write', {}),
    { type: 'child-run', childRun },
    link,
  ]);
  expect([...index.tools.keys()]).toEqual(['call', 'run']);
  expect(index.tools.get('call')?.type).toBe('tool-Read');
  expect([index.subagents, index.links]).toEqual([new Set(['run']), new Set(['link'])]);
});
