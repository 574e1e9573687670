import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { callTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { createTestEngines } from '#main/lib/agent-engines/test/engines.ts';
import { SdkMessageToSessionEventAdapter } from '#main/lib/chat-sessions/sdk-events/sdk-message-adapter.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { ShellExecutionService } from '#main/lib/host-tools/shell/service/shell-execution-service.ts';
import { runPlainShellCommand } from '#platform/agent-sdk/tools/shell-command.ts';
import { delay } from '#shared/async/abort.ts';
import { CodedError } from '#shared/errors.ts';
import { silentLogger } from '#shared/logger.ts';
import { MessagePartProjectionAccumulator } from '#shared/messages/message-accumulator.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { authorizeOnceStored } from '#main/lib/host-tools/present-files/authorize-written.ts';
import { createPresentFilesTool } from '#main/lib/host-tools/present-files/present-files-tool.ts';
import { EarlierFiles } from './earlier-files.ts';
import { extractToolResultArtifacts } from './tool-result-artifacts.ts';
import { TurnFileCards } from './turn-file-cards.ts';

test('a report in a subfolder gets a card, and the next command starts in that folder', async () => {
  const { account, directory, asUser, routes, runtimes } = await createTestEngines();
  const cwd = path.join(directory, 'work');
  const report = path.join(cwd, 'reports/q3.md');
  const bash = (command: string) => ({ toolCalls: [{ name: 'Bash', input: { command } }] });
  account.backend.models.arrange([
    bash('mkdir reports && cd reports'),
    { toolCalls: [{ name: 'Write', input: { file_path: report, content: '# Q3\n' } }] },
    bash('pwd; cat q3.md; echo "a,b" > table.csv'),
    {
      toolCalls: [
        { name: 'Edit', input: { file_path: report, old_string: 'Q3', new_string: 'Quarter 3' } },
      ],
    },
    { text: 'Done.' },
  ]);
  const shell = new ShellExecutionService({
    launch: runPlainShellCommand,
    temporaryDirectory: () => directory,
    environment: () => ({ PATH: process.env.PATH ?? '' }),
    log: silentLogger,
  });
  const runtime = await asUser(async () =>
    runtimes.startMainSessionQueryRuntime({
      subChatId: 'sub-chat',
      sessionId: 'session-1',
      resume: false,
      cwd,
      additionalDirectories: [],
      model: await routes.resolveSessionRoute('sub-chat'),
      agent: {
        canUseTool: async () => ({ behavior: 'allow' }),
        runShellCommand: (request) => shell.executeTracked('sub-chat', request),
      },
    }),
  );
  const turn = runtime.submitTurn({
    hostTurnId: 'turn',
    message: {
      type: 'user',
      uuid: 'question',
      parent_tool_use_id: null,
      message: { role: 'user', content: 'Write a report into a subfolder' },
    },
  });
  const adapter = new SdkMessageToSessionEventAdapter();
  const message = new MessagePartProjectionAccumulator();
  const cards = new TurnFileCards({
    takeRun: (toolCallId) => shell.takeRun('sub-chat', toolCallId),
    startedAt: Date.now(),
  });
  for await (const piece of turn.output) {
    for (const event of await cards.addTo(adapter.convert(piece))) message.apply(event);
  }
  runtime.completeTurn(turn);

  const parts = message.getPartsSnapshot();
  const outputs = parts.flatMap((part) =>
    part.type === 'tool-Bash' && 'output' in part ? [part.output] : [],
  );
  expect(outputs[1]).toMatchObject({ stdout: `${path.dirname(report)}\n# Q3\n` });
  expect(parts.filter((part) => part.type === 'artifact')).toMatchObject([
    {
      path: report,
      fileName: 'q3.md',
      mediaType: 'file',
      mimeType: 'text/markdown',
      metadata: { kind: 'created', sizeBytes: readFileSync(report).length },
    },
    { fileName: 'table.csv', mimeType: 'text/csv', metadata: { kind: 'created', sizeBytes: 4 } },
  ]);
});

/** Runs the command in a folder that holds old.pdf, and returns the names of the files that get cards. */
async function cardsOf(command: string, stdout: string): Promise<(string | undefined)[]> {
  const cwd = temporaryDirectory();
  const write = (name: string): void => writeFileSync(path.join(cwd, name), name);
  write('old.pdf');
  // File timestamps are coarser than the clock.
  await delay(20);
  const startedAt = Date.now();
  await delay(20);
  mkdirSync(path.join(cwd, 'out'));
  for (const name of ['new.docx', 'my report.pdf', 'out/chart.png', 'make.py']) write(name);
  const cards = new TurnFileCards({
    takeRun: () => ({ directories: [cwd] }),
    toHostPath: (file) => file.replace('/sessions/1/mnt', cwd),
    startedAt,
  });
  const call = { toolCallId: 'call', toolName: 'Bash', parentToolUseId: null };
  const events = await cards.addTo([
    { type: 'tool-input-available', ...call, input: { command: command.replaceAll('CWD', cwd) } },
    {
      type: 'tool-output-available',
      toolCallId: 'call',
      output: { stdout: stdout.replaceAll('CWD', cwd) },
    },
  ]);
  return events.flatMap((event) =>
    event.type === 'artifact-available' ? [event.artifact.fileName] : [],
  );
}

test('a command gets cards for the documents it has made, not for what it read', async () => {
  expect(
    await cardsOf('python make.py old.pdf --out=new.docx', 'Saved to CWD/my report.pdf.'),
  ).toEqual(['new.docx', 'my report.pdf']);
  expect(await cardsOf('make', 'Created: my report.pdf')).toEqual(['my report.pdf']);
  expect(await cardsOf('make', 'Saved to /sessions/1/mnt/new.docx')).toEqual(['new.docx']);
  expect(await cardsOf("cd out && convert ../old.pdf 'chart.png'", '')).toEqual(['chart.png']);
  expect(await cardsOf('cp old.pdf my\\ report.pdf; ls', 'make.py\nmissing.docx\n')).toEqual([
    'my report.pdf',
  ]);
  const thousands = Array.from({ length: 3000 }, (_, index) => `scan ${index}.pdf`).join('\n');
  expect(await cardsOf(`mv *.pdf out; ls out # ${'sorted '.repeat(60)}`, thousands)).toEqual([]);
});

test('a card follows its file when the file or its folder is moved', async () => {
  const cwd = temporaryDirectory();
  const cards = new TurnFileCards({ takeRun: () => ({ directories: [cwd] }), startedAt: 0 });
  const message = new MessagePartProjectionAccumulator();
  const run = async (command: string): Promise<void> => {
    execFileSync('bash', ['-c', command], { cwd });
    const call = { toolCallId: command, toolName: 'Bash', parentToolUseId: null };
    const events = await cards.addTo([
      { type: 'tool-input-available', ...call, input: { command } },
      { type: 'tool-output-available', toolCallId: command, output: {} },
    ]);
    for (const event of events) message.apply(event);
  };
  const places = () =>
    message
      .getPartsSnapshot()
      .flatMap((part) => (part.type === 'artifact' ? [path.relative(cwd, part.path!)] : []));
  await run('echo a > q3.md');
  await run('mkdir reports; mv q3.md reports/');
  expect(places()).toEqual(['reports/q3.md']);
  await run('mv reports archive; cp archive/q3.md .');
  expect(places()).toEqual(['archive/q3.md', 'q3.md']);
});

/** Returns the names of the files that the user sees below the answer. */
function resultsOf(message: MessagePartProjectionAccumulator): (string | undefined)[] {
  return message
    .getPartsSnapshot()
    .flatMap((part) =>
      part.type === 'artifact' && !part.metadata?.isRemoved ? [part.fileName] : [],
    );
}

test('a file that the turn removes again is no result, until it is made anew', async () => {
  const cwd = temporaryDirectory();
  const startedAt = Date.now();
  let earlierFiles: EarlierFiles;
  const takeRun = () => ({ directories: [cwd], earlierFiles });
  const cards = new TurnFileCards({ takeRun, startedAt });
  const message = new MessagePartProjectionAccumulator();
  const run = async (command: string): Promise<void> => {
    await delay(20);
    earlierFiles = await EarlierFiles.read(command, cwd);
    execFileSync('bash', ['-c', command], { cwd });
    const call = { toolCallId: command, toolName: 'Bash', parentToolUseId: null };
    const events = await cards.addTo([
      { type: 'tool-input-available', ...call, input: { command } },
      { type: 'tool-output-available', toolCallId: command, output: {} },
    ]);
    for (const event of events) message.apply(event);
  };
  await run('echo a > letter.docx; echo b > check.pdf');
  expect(resultsOf(message)).toEqual(['letter.docx', 'check.pdf']);
  await run('rm check.pdf');
  expect(resultsOf(message)).toEqual(['letter.docx']);
  await run('echo c > check.pdf');
  expect(resultsOf(message)).toEqual(['letter.docx', 'check.pdf']);
});

test('the sources of what a tool has built are no results, unlike the files beside them', async () => {
  const cwd = temporaryDirectory();
  const cards = new TurnFileCards({ takeRun: () => ({ directories: [] }), startedAt: 0 });
  const message = new MessagePartProjectionAccumulator();
  const give = async (toolCallId: string, output: object): Promise<void> => {
    const events = await cards.addTo([{ type: 'tool-output-available', toolCallId, output }]);
    for (const event of events) message.apply(event);
  };
  mkdirSync(path.join(cwd, 'app'));
  for (const [name, type] of [
    ['app/manifest.json', 'create'],
    ['app/main.mjs', 'update'],
    ['app.md', 'create'],
  ] as const) {
    writeFileSync(path.join(cwd, name), name);
    await give(name, { filePath: path.join(cwd, name), type });
  }
  await give('build', { content: [], _meta: { 'nuvikwork/sourceFolder': path.join(cwd, 'app') } });
  expect(resultsOf(message)).toEqual(['app.md']);
});

test('a document that the user already had is never called created', async () => {
  const cwd = temporaryDirectory();
  for (const name of ['Contract.docx', 'old/Plan.md', 'old/far/off/and/on/Notes.md']) {
    mkdirSync(path.dirname(path.join(cwd, name)), { recursive: true });
    writeFileSync(path.join(cwd, name), 'The text of the user');
  }
  await delay(20);
  const startedAt = Date.now();
  await delay(20);
  const kindsAfter = async (command: string) => {
    const earlierFiles = await EarlierFiles.read(command, cwd);
    execFileSync('bash', ['-c', command], { cwd });
    const takeRun = () => ({ directories: [cwd], earlierFiles });
    const call = { toolCallId: 'call', toolName: 'Bash', parentToolUseId: null };
    const events = await new TurnFileCards({ takeRun, startedAt }).addTo([
      { type: 'tool-input-available', ...call, input: { command } },
      { type: 'tool-output-available', toolCallId: 'call', output: { stdout: command } },
    ]);
    return events.flatMap((event) =>
      event.type === 'artifact-available' ? [event.artifact.metadata?.kind] : [],
    );
  };
  // Both replace the file, as the programs for Office documents do.
  expect(await kindsAfter('sed -i s/text/word/ Contract.docx')).toEqual(['changed']);
  expect(
    await kindsAfter(
      'f=off/and/on; cd old/far; sed -i s/text/word/ $f/Notes.md; echo Saved to old/far/off/and/on/Notes.md',
    ),
  ).toEqual(['changed']);
  // After tidying up a folder, nobody wants a card for each file.
  expect(await kindsAfter('mv old/Plan.md Plan.md')).toEqual([]);
  expect(await kindsAfter('mkdir new; echo Text > new/Letter.docx')).toEqual(['created']);
});

test('other tool results get cards for the existing files that they name', async () => {
  const cwd = temporaryDirectory();
  const file = path.join(cwd, 'a b.png');
  writeFileSync(file, 'image');
  const cards = new TurnFileCards({ takeRun: () => ({ directories: [] }), startedAt: 0 });
  const output = {
    _meta: {
      'nuvikwork/artifacts': {
        version: 1,
        artifacts: [
          { uri: pathToFileURL(file).href, metadata: { prompt: 'A cat' } },
          { kind: 'folder', uri: cwd },
        ],
      },
    },
    structuredContent: { files: [file, { file_path: path.join(cwd, 'missing.png') }] },
    content: [
      { type: 'text', text: file },
      { type: 'resource_link', uri: 'https://example.com/doc', name: 'The document' },
      { type: 'resource_link', uri: 'https://user:secret@example.com/' },
      { type: 'resource', resource: { uri: pathToFileURL(file).href, text: 'inline' } },
    ],
  };
  const found = async (result: unknown) =>
    (
      await cards.addTo([{ type: 'tool-output-available', toolCallId: 'call', output: result }])
    ).slice(1);
  expect(await found({ ...output, isError: true })).toEqual([]);
  expect(await found(output)).toMatchObject([
    {
      artifact: {
        disposition: 'published',
        path: file,
        mediaType: 'image',
        metadata: { prompt: 'A cat', sizeBytes: 5 },
      },
    },
    {
      artifact: {
        disposition: 'discovered',
        url: 'https://example.com/doc',
        fileName: 'The document',
      },
    },
  ]);
  expect(await found(output)).toEqual([]);
});

test('duplicate references yield one artifact, at the first position', () => {
  const published = (uri: string, more: object = {}) => ({ uri, ...more });
  const result = {
    _meta: {
      'nuvikwork/artifacts': {
        version: 1,
        artifacts: [
          published('/a.png', { mediaType: 'document', runtimeUri: 'vm:/a.png' }),
          published('/folder', { kind: 'directory' }),
          published('not a place'),
        ],
      },
    },
    content: [
      { type: 'resource_link', uri: 'file:///a.png' },
      { type: 'resource_link', uri: 'https://a.example/b' },
    ],
  };
  const engine = {
    metadata: { 'nuvikwork/engineArtifacts': [{ workspacePath: 'c.pdf', title: 'C' }] },
    resolveWorkspacePath: () => '/w/c.pdf',
  };
  expect(extractToolResultArtifacts(result, 'call', engine)).toMatchObject([
    {
      artifactId: 'call:artifact:0',
      path: '/a.png',
      disposition: 'published',
      mediaType: 'image',
      metadata: { runtimeUri: 'vm:/a.png' },
    },
    { artifactId: 'call:artifact:3', url: 'https://a.example/b', disposition: 'discovered' },
    { artifactId: 'call:artifact:4', path: '/w/c.pdf', metadata: { title: 'C' } },
  ]);
});

test('a presented file gets a card only if it belongs to the task', async () => {
  const cwd = temporaryDirectory();
  const report = path.join(cwd, 'report.md');
  writeFileSync(report, '# Q3');
  const tool = createPresentFilesTool({
    async authorize({ path: file }) {
      if (file.startsWith(cwd)) return file;
      throw new CodedError('FILE_ACCESS_DENIED');
    },
  });
  const present = (...files: string[]) =>
    callTool(tool, { files: files.map((file) => ({ path: file })) }, {
      subChatId: 'sub-chat',
      visibility: { executionEnv: 'local' },
    } as HostToolCall);
  const output = await present(report, '/etc/passwd');
  expect(output).toMatchObject({
    isError: false,
    structuredContent: {
      presentedFiles: [{ host_path: report }],
      rejectedFiles: [{ path: '/etc/passwd', reason: expect.stringContaining('folders') }],
    },
  });
  expect(await present(cwd)).toMatchObject({ isError: true });
  expect(await callTool(tool, { files: [] }, {} as HostToolCall)).toMatchObject({ isError: true });

  const cards = new TurnFileCards({ takeRun: () => ({ directories: [] }), startedAt: 0 });
  const cardsOf = async (toolCallId: string, result: unknown) =>
    (await cards.addTo([{ type: 'tool-output-available', toolCallId, output: result }])).slice(1);
  await cardsOf('write', { filePath: report, type: 'create' });
  expect(await cardsOf('present', output)).toMatchObject([
    { artifact: { artifactId: 'present:artifact:0', path: report, disposition: 'published' } },
  ]);
  expect(await cardsOf('again', output)).toEqual([]);
});

test('a file that was written a moment ago belongs to the task once the answer is stored', async () => {
  const file = path.join(temporaryDirectory(), 'a.md');
  writeFileSync(file, 'Text');
  let attempts = 0;
  const authorize = authorizeOnceStored(async () => {
    if (++attempts === 2) return file;
    throw new CodedError('FILE_ACCESS_DENIED');
  });
  expect(await authorize({ subChatId: 's', path: file })).toBe(file);
  const old = new Date(Date.now() - 120_000);
  utimesSync(file, old, old);
  await expect(authorize({ subChatId: 's', path: file })).rejects.toThrow('FILE_ACCESS_DENIED');
  expect(attempts).toBeGreaterThan(2);
});
