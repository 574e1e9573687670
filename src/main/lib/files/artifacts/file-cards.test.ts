import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { createTestEngines } from '#main/lib/agent-engines/test/engines.ts';
import { SdkMessageToSessionEventAdapter } from '#main/lib/chat-sessions/sdk-events/sdk-message-adapter.ts';
import { ShellExecutionService } from '#main/lib/host-tools/shell/shell-execution-service.ts';
import { runPlainShellCommand } from '#platform/agent-sdk/tools/shell-command.ts';
import { delay } from '#shared/async/abort.ts';
import { silentLogger } from '#shared/logger.ts';
import { MessagePartProjectionAccumulator } from '#shared/messages/message-accumulator.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { TurnFileCards } from './turn-file-cards.ts';

test('a report in a subfolder gets a card, and the next command still stands in that folder', async () => {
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
    takeDirectories: (command) => shell.takeDirectories('sub-chat', command),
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

/** The names of the files for which a command gets cards, when it runs in a folder with an old.pdf. */
async function cardsOf(command: string, stdout: string): Promise<(string | undefined)[]> {
  const cwd = temporaryDirectory();
  const write = (name: string): void => writeFileSync(path.join(cwd, name), name);
  write('old.pdf');
  // File systems keep time in coarser steps.
  await delay(20);
  const startedAt = Date.now();
  await delay(20);
  mkdirSync(path.join(cwd, 'out'));
  for (const name of ['new.docx', 'my report.pdf', 'out/chart.png', 'make.py']) write(name);
  const cards = new TurnFileCards({ takeDirectories: () => [cwd], startedAt });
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
  expect(await cardsOf("cd out && convert ../old.pdf 'chart.png'", '')).toEqual(['chart.png']);
  expect(await cardsOf('cp old.pdf my\\ report.pdf; ls', 'make.py\nmissing.docx\n')).toEqual([
    'my report.pdf',
  ]);
});

test('a file that is moved takes its card along, also with its folder', async () => {
  const cwd = temporaryDirectory();
  const cards = new TurnFileCards({ takeDirectories: () => [cwd], startedAt: 0 });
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

test('the result of another tool gets cards for what it names and what is there', async () => {
  const cwd = temporaryDirectory();
  const file = path.join(cwd, 'a b.png');
  writeFileSync(file, 'image');
  const cards = new TurnFileCards({ takeDirectories: () => [], startedAt: 0 });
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
