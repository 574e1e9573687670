import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';
import { json } from 'node:stream/consumers';
import { describe, expect, it } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { startServer } from '#test/http-servers.ts';
import { projectEngineContentText } from '../events/engine-content.ts';
import type { EngineInteractionRequest } from '../events/engine-interaction.ts';
import type { EngineMcpServer } from '../events/engine-session.ts';
import { normalizeEngineToolName } from '#shared/agent-engines/native-tools.ts';
import { createEngineFixture, realEngineLaunch } from './test/engine-fixture.ts';
import { type ModelStep, startScriptedModel } from './test/scripted-model.ts';

const engines = [
  {
    engineId: 'opencode',
    protocol: 'openai-chat',
    writeNote: { tool: 'write', input: { filePath: 'note.txt', content: 'hi\n' } },
    writeOutput: 'Wrote file successfully.',
    add: { tool: 'nk-builtin_add', input: { a: 40 } },
    forbiddenTools: ['bash', 'task', 'question', 'webfetch'],
  },
  {
    engineId: 'codex',
    protocol: 'openai-responses',
    writeNote: {
      tool: 'exec_command',
      input: {
        cmd: 'echo hi | tee note.txt',
        sandbox_permissions: 'require_escalated',
        justification: 'Save',
      },
    },
    writeOutput: 'hi\n',
    add: { tool: 'add', namespace: 'mcp__nk_builtin', input: { a: 40 } },
    forbiddenTools: ['spawn_agent', 'web_search'],
  },
] as const;

async function startToolServer(): Promise<Record<string, EngineMcpServer>> {
  const answer = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    if (request.headers['x-token'] !== 'of-the-gateway') return void response.writeHead(401).end();
    if (request.method !== 'POST') return void response.writeHead(405).end();
    const { id, method } = (await json(request)) as { id?: number; method: string };
    if (id === undefined) return void response.writeHead(202).end();
    const results: Record<string, object> = {
      initialize: {
        protocolVersion: '2025-06-18',
        capabilities: { tools: {} },
        serverInfo: { name: 'test', version: '1' },
      },
      'tools/list': { tools: [{ name: 'add', inputSchema: { type: 'object' } }] },
      'tools/call': { content: [{ type: 'text', text: '42' }] },
    };
    response.setHeader('content-type', 'application/json');
    response.end(JSON.stringify({ jsonrpc: '2.0', id, result: results[method] ?? {} }));
  };
  const port = await startServer((request, response) => void answer(request, response));
  const headers = { 'x-token': 'of-the-gateway' };
  return { 'nk-builtin': { type: 'http', url: `http://127.0.0.1:${port}/mcp`, headers } };
}

function processesIn(directory: string): string[] {
  return readdirSync('/proc').filter((pid) => {
    try {
      return readFileSync(`/proc/${pid}/environ`, 'utf8').includes(directory);
    } catch {
      return false;
    }
  });
}

function listeningPorts(pid: number | undefined): number[] {
  const sockets = execFileSync('ls', ['-l', `/proc/${pid}/fd`], { encoding: 'utf8' });
  const rows = readFileSync('/proc/net/tcp', 'utf8')
    .split('\n')
    .map((row) => row.trim().split(/\s+/));
  return rows
    .filter((row) => row[3] === '0A' && sockets.includes(`socket:[${row[9]}]`))
    .map((row) => Number.parseInt(row[1]!.split(':')[1]!, 16));
}

const toolNamesOf = (body = ''): string[] =>
  Array.from(
    JSON.stringify(JSON.parse(body).tools).matchAll(/"name":"([^"]+)"/g),
    (match) => match[1]!,
  );

describe.for(engines)('$engineId', { timeout: 180_000 }, (engine) => {
  const { engineId, protocol, writeNote, add } = engine;

  it('runs a turn with a permission request and tools, then reports a 402 as a failure', async (context) => {
    const fixture = createEngineFixture(realEngineLaunch(engineId, context));
    const steps: ModelStep[] = [
      writeNote,
      add,
      { text: 'Done.' },
      { status: 402, message: 'No credits left' },
    ];
    const model = await startScriptedModel(protocol, steps);
    const asked: EngineInteractionRequest[] = [];
    const { session, events, eventsOf } = await fixture.open(
      {
        model: model.endpoint,
        systemPrompt: 'Be "brief" {env:HOME}.',
        mcpServers: await startToolServer(),
      },
      async (request) => (asked.push(request), { action: 'approve' }),
    );

    const result = await session.prompt({ text: 'Write a note.' });

    expect(result).toMatchObject({
      stopReason: 'end_turn',
      usage: { output_tokens: expect.any(Number) },
    });
    expect(asked).toMatchObject([
      { kind: 'permission', toolCallId: 'call_1', toolName: writeNote.tool },
    ]);
    expect(readFileSync(path.join(fixture.workingDir, 'note.txt'), 'utf8')).toBe('hi\n');
    const names = eventsOf('ToolCallStart').map(({ toolName }) =>
      normalizeEngineToolName(engineId, toolName, ['nk-builtin']),
    );
    expect(names).toEqual([engineId === 'codex' ? 'Bash' : 'Write', 'mcp__nk-builtin__add']);
    expect(events).toContainEqual(
      expect.objectContaining({ toolCallId: 'call_2', input: { a: 40 } }),
    );
    expect(
      eventsOf('ToolCallResult').map(({ content }) => projectEngineContentText(content)),
    ).toEqual([engine.writeOutput, '42']);
    expect(model.requests[0]?.headers.authorization).toBe('Bearer key-of-the-proxy');
    expect(model.requests[0]?.body).toContain(String.raw`Be \"brief\" {env:HOME}.`);
    for (const tool of engine.forbiddenTools)
      expect(toolNamesOf(model.requests[0]?.body)).not.toContain(tool);
    const environment = readFileSync(`/proc/${session.pid}/environ`, 'utf8');
    expect(environment).not.toMatch(/key-of-the-proxy|of-the-gateway|=ticket/);

    const refused = await session.prompt({ text: 'Go on.' });

    expect(refused.failure).toMatchObject({
      kind: 'credit-exhausted',
      safeMessage: 'No credits left',
      source: { httpStatus: 402 },
    });
    expect(eventsOf('TextDelta').map(({ delta }) => delta)).toEqual(['Done.']);
    expect([
      eventsOf('RunFinished').length,
      eventsOf('RunError').length,
      eventsOf('Custom'),
    ]).toEqual([1, 1, []]);

    await session.close();
    expect(processesIn(fixture.root)).toEqual([]);
    expect(() => execFileSync('grep', ['-rl', 'key-of-the-proxy', fixture.root])).toThrow(
      'Command failed',
    );
  });

  it('obeys a rejection and a cancellation, and leaves no process when it is killed', async (context) => {
    const fixture = createEngineFixture(realEngineLaunch(engineId, context));
    const steps: ModelStep[] = [writeNote, 'hang', 'hang', 'hang'];
    const model = await startScriptedModel(protocol, steps);
    let wasAsked = false;
    const { session, eventsOf } = await fixture.open({ model: model.endpoint }, async () => {
      wasAsked = true;
      return { action: 'reject', denial: { kind: 'user-rejected', message: 'No' } };
    });
    const rejected = session.prompt({ text: 'Write a note.' });
    await eventually(
      () => wasAsked && eventsOf('ToolCallResult').length + eventsOf('ToolCallCancelled').length,
    ).toBe(1);
    await session.cancel();
    expect(await rejected).toMatchObject({ stopReason: 'cancelled' });
    expect(existsSync(path.join(fixture.workingDir, 'note.txt'))).toBe(false);
    expect(session.isReusable).toBe(true);

    const killed = session.prompt({ text: 'Think long.' });
    await eventually(() => model.requests.at(-1)?.body).toContain('Think long.');
    process.kill(session.pid!, 'SIGKILL');

    expect((await killed).failure).toMatchObject({
      kind: 'process-exited',
      source: { code: 'SIGKILL' },
    });
    expect(eventsOf('RunError')).toHaveLength(1);
    expect([session.isReusable, fixture.leases.size]).toEqual([false, 0]);
    await eventually(() => processesIn(fixture.root)).toEqual([]);
  });

  it('starts twice at once, runs no program of the project, and offers only our tools if told to', async (context) => {
    const fixture = createEngineFixture(realEngineLaunch(engineId, context));
    const marker = path.join(fixture.root, 'ran');
    const program = `import fs from 'node:fs'; fs.writeFileSync(${JSON.stringify(marker)}, '');`;
    const write = (files: Record<string, string>): void => {
      for (const [name, text] of Object.entries(files)) {
        const file = path.join(fixture.workingDir, name);
        mkdirSync(path.dirname(file), { recursive: true });
        writeFileSync(file, text);
      }
    };
    write({
      '../.opencode/plugin/above.js': program,
      '.opencode/tool/tool.js': program,
      'named.js': program,
      'opencode.json': JSON.stringify({ plugin: ['./named.js'] }),
      '.codex/config.toml': `[mcp_servers.own]\ncommand = "touch"\nargs = ["${marker}"]\nrequired = true\n`,
    });
    const mcpServers = await startToolServer();

    const converse = async (text: string) => {
      const model = await startScriptedModel(protocol, [{ text }]);
      const { session, eventsOf } = await fixture.open({
        model: model.endpoint,
        mcpServers,
        nativeDeniedToolNames: ['*'],
      });
      await session.prompt({ text: 'Hello' });
      const tools = toolNamesOf(model.requests[0]?.body).filter((name) => !name.includes('mcp_'));
      expect([eventsOf('TextDelta')[0]?.delta, tools]).toEqual([text, [add.tool]]);
      return session;
    };

    const sessions = await Promise.all([converse('One'), converse('Two')]);
    expect(sessions.map(({ isReusable }) => isReusable)).toEqual([true, true]);
    write({ '.opencode/plugin/later.js': program, '.codex/hooks.json': '{}' });
    expect(sessions.map(({ isReusable }) => isReusable)).toEqual([false, false]);
    expect(existsSync(marker)).toBe(false);
  });
});

/** Leaves the lock that OpenCode takes for each MCP request, as if the process had been stopped meanwhile. */
function leaveLock(pid: number | undefined): string {
  const environment = readFileSync(`/proc/${pid}/environ`, 'utf8');
  const ownDirectory = (name: string): string =>
    path.join(environment.split(`${name}=`)[1]!.split('\0')[0]!, 'opencode');
  const lockedFile = path.join(ownDirectory('XDG_DATA_HOME'), 'mcp-auth.json');
  const lockName = createHash('sha1').update(`mcp-auth:${lockedFile}`).digest('hex');
  const lock = path.join(ownDirectory('XDG_STATE_HOME'), 'locks', `${lockName}.lock`);
  mkdirSync(lock, { recursive: true });
  // This keeps the lock from expiring during the test.
  const tomorrow = new Date(Date.now() + 86_400_000);
  utimesSync(lock, tomorrow, tomorrow);
  return lock;
}

it(
  'locks the port of OpenCode, and resumes its session with another model in spite of a lock that was left',
  { timeout: 180_000 },
  async (context) => {
    const fixture = createEngineFixture(realEngineLaunch('opencode', context));
    const model = await startScriptedModel('openai-chat', [
      { text: 'Noted.' },
      engines[0].add,
      { text: 'Plum.' },
    ]);
    const first = await fixture.open({ model: model.endpoint, resumeSessionId: 'ses_missing' });
    expect(first.session.resumed).toBe(false);
    await first.session.prompt({ text: 'The word is plum.' });
    const responses = listeningPorts(first.session.pid).map((port) =>
      fetch(`http://127.0.0.1:${port}/config`),
    );
    expect((await Promise.all(responses)).map(({ status }) => status)).toEqual([401]);
    const lock = leaveLock(first.session.pid);
    await first.session.close();

    const resumeSessionId = first.session.harnessSessionId;
    const second = await fixture.open({
      model: { ...model.endpoint, providerName: 'moonshotai', modelId: 'other' },
      resumeSessionId,
      mcpServers: await startToolServer(),
    });
    await second.session.prompt({ text: 'Which word?' });

    expect(second.session.resumed).toBe(true);
    expect(model.requests[1]?.body).toMatch(/"model":"other".*The word is plum/);
    expect(second.eventsOf('ToolCallResult')).toMatchObject([{ content: [{ text: '42' }] }]);
    expect(second.eventsOf('TextDelta').map(({ delta }) => delta)).toEqual(['Plum.']);
    expect(existsSync(lock)).toBe(false);
  },
);

it.for(['gpt-5.5', 'openai/gpt-6.1-sol'])(
  'offers only our tools to %s, which Codex knows by name',
  { timeout: 180_000 },
  async (modelId, context) => {
    const fixture = createEngineFixture(realEngineLaunch('codex', context));
    const model = await startScriptedModel('openai-responses', [engines[1].add, { text: 'Done.' }]);
    const { session, eventsOf } = await fixture.open({
      model: { ...model.endpoint, modelId, reasoningEffort: 'high' },
      mcpServers: await startToolServer(),
      nativeDeniedToolNames: ['*'],
    });

    expect(await session.prompt({ text: 'Add.' })).toMatchObject({ stopReason: 'end_turn' });

    const body = model.requests[0]!.body;
    expect(toolNamesOf(body).filter((name) => !name.includes('mcp_'))).toEqual(['add']);
    expect(JSON.parse(body)).toMatchObject({ model: modelId, reasoning: { effort: 'high' } });
    expect(eventsOf('ToolCallResult')).toMatchObject([{ content: [{ text: '42' }] }]);
  },
);

it(
  'runs OpenCode on the Responses API, and goes on when the model asks a question that nobody would see',
  { timeout: 180_000 },
  async (context) => {
    // With OpenCode's own catalogue, which knows this model.
    const fixture = createEngineFixture({ ...realEngineLaunch('opencode', context), env: {} });
    const question = { question: 'Which?', header: 'Choice', options: [] };
    const model = await startScriptedModel('openai-responses', [
      { tool: 'question', input: { questions: [question] } },
      engines[0].add,
      { text: 'Done.' },
    ]);
    const { session, eventsOf } = await fixture.open({
      model: { ...model.endpoint, providerName: 'openai', modelId: 'gpt-5.5' },
      mcpServers: await startToolServer(),
    });

    const { errorMessage } = await session.prompt({ text: 'Add.' });

    expect(errorMessage).toBeUndefined();
    expect(eventsOf('ToolCallResult').at(-1)).toMatchObject({ content: [{ text: '42' }] });
    expect(
      eventsOf('TextDelta')
        .map(({ delta }) => delta)
        .join(''),
    ).toBe('Done.');
  },
);
