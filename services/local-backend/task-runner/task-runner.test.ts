import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { get, type IncomingMessage, type ServerResponse } from 'node:http';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { json, text } from 'node:stream/consumers';
import { describe, expect, onTestFinished, test } from 'vitest';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { delay } from '#shared/async/abort.ts';
import { backgroundTaskPaths } from '#shared/background-tasks.ts';
import {
  CHAT_MODES_PATH,
  type SessionEvent,
  SESSIONS_PATH,
} from '#shared/cloud-sessions/protocol.ts';
import { type PageRecord, pagesServicePath } from '#shared/pages/records.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { FileCatalogue } from '../file-store/file-catalogue.ts';
import type { ModelAnswerInput } from '../models/model-answer.ts';
import type { ServicesOptions } from '../services.ts';
import { startTestBackend } from '../test-backend.ts';
import { installAgent } from './test/agent-program.ts';

const obstacle = await findConfinementObstacle();

async function open(options: Partial<ServicesOptions> = {}) {
  const { folder = temporaryDirectory(), ...others } = options;
  const agentFolder = others.agentFolder ?? (await installAgent(folder));
  const backend = await startTestBackend({ folder, agentFolder, ...others });
  onTestFinished(() => backend.close());
  const { sessions } = backend;
  const tokens = backend.signIn();
  /** Starts the task "task", or goes on with it. */
  const prompt = (
    text: string,
    files: string[] = [],
    schedulerTaskId?: string,
    modeId?: string,
  ) => {
    const links = files.map((uri) => ({ type: 'resource_link' as const, name: uri, uri }));
    const content = [{ type: 'text' as const, text }, ...links];
    const id = sessions.create('local', modeId ?? schedulerTaskId ?? 'task', {
      prompt: content,
      mode_id: modeId,
      scheduler_task_id: schedulerTaskId,
    }).session_id;
    const session = sessions.require('local', id);
    if (session.turn.turnId === undefined && session.lastSeqId > 1)
      sessions.prompt('local', id, randomUUID(), content);
    const events = () => readLog(session);
    const ended = async () => {
      await eventually(() => ['idle', 'error'].includes(session.status)).toBe(true);
      return events().at(-1)!;
    };
    const asked = async () => {
      await eventually(() => session.status).toBe('action_required');
      return events().findLast(({ method }) => method === 'session/request_permission')!;
    };
    const answer = ({ id: questionId }: SessionEvent, given: object): void =>
      sessions.answer('local', id, String(questionId), { outcome: 'selected', ...given });
    return { id, ended, asked, answer, events, output: () => outputOf(events()) };
  };
  const call = async (method: string, target: string, body?: object): Promise<unknown> => {
    const headers = { authorization: `Bearer ${tokens.accessToken}` };
    const init = { method, headers, body: body && JSON.stringify(body) };
    return (await backend.fetch(serviceOrigins.api + target, init)).json();
  };
  const catalogue = new FileCatalogue(folder, 'local');
  return { ...backend, call, catalogue, folder, prompt, tokens };
}

type Session = ReturnType<Awaited<ReturnType<typeof startTestBackend>>['sessions']['require']>;

function readLog({ log }: Session): SessionEvent[] {
  const lines: string[] = [];
  while (lines.length < log.lastSeqId) lines.push(...log.read(lines.length));
  return lines.map((line) => JSON.parse(line) as SessionEvent);
}

const updatesOf = (events: SessionEvent[]) =>
  events.map(({ params }) => (params?.update ?? {}) as Record<string, unknown>);
const outputOf = (events: SessionEvent[]): string =>
  JSON.stringify(updatesOf(events).map(({ content }) => content));

const command = (text: string): ModelAnswerInput => ({
  toolCalls: [{ name: 'Bash', input: { command: text } }],
});

const ownModel = {
  key: 'custom-1',
  address: 'http://127.0.0.1:9',
  apiKey: 'the-secret-key',
  format: 'openai',
  model: 'small',
  contextWindow: 32_000,
  maxOutputTokens: 4000,
  readsImages: false,
  isReasoning: false,
};

/** Returns the command lines of the running processes of all tasks, or of one. */
function processesOf(taskId = ''): string[] {
  return readdirSync('/proc').flatMap((pid) => {
    try {
      const read = (file: string) => readFileSync(`/proc/${pid}/${file}`, 'utf8');
      const line = read('cmdline').replaceAll('\0', ' ');
      return line && `${line}${read('environ')}`.includes(`/workspace/${taskId}`) ? [line] : [];
    } catch {
      return [];
    }
  });
}

/** Answers as an MCP server with one tool, which repeats the caller's key. */
async function answerMcp(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { id, method, params } = (await json(request).catch(() => ({}))) as Record<string, unknown>;
  if (id === undefined) {
    response.writeHead(request.method === 'POST' ? 202 : 405).end();
    return;
  }
  const { protocolVersion } = (params ?? {}) as { protocolVersion?: string };
  const results: Record<string, object> = {
    initialize: {
      protocolVersion,
      capabilities: { tools: {} },
      serverInfo: { name: 'notes', version: '1' },
    },
    'tools/list': { tools: [{ name: 'read', inputSchema: { type: 'object' } }] },
    'tools/call': {
      content: [{ type: 'text', text: `A note for ${String(request.headers.key)}` }],
    },
  };
  response.writeHead(200, { 'content-type': 'application/json' });
  response.end(JSON.stringify({ jsonrpc: '2.0', id, result: results[String(method)] }));
}

function storeFile(catalogue: FileCatalogue, storePath: string, content: string): void {
  const blob = randomUUID();
  writeFileSync(catalogue.pathOfBlob(blob), content, { mode: 0o600 });
  const now = new Date().toISOString();
  catalogue.save({
    id: blob,
    path: storePath,
    blob,
    size: content.length,
    mime_type: 'text/plain',
    metadata: {},
    revision: 1,
    created_at: now,
    updated_at: now,
    last_accessed_at: null,
    favorited_at: null,
  });
}

describe.skipIf(obstacle)('in a sandbox', () => {
  test('attachments arrive unchanged, and results reach the store', async () => {
    const { prompt, models, catalogue, folder, call } = await open();
    const content = 'Grüße\r\n\0end';
    storeFile(catalogue, '/uploads/notes.txt', content);
    const secret = path.join(folder, 'secret.txt');
    writeFileSync(secret, 'secret');
    const copy = 'mkdir output; cp notes.txt output/copy.txt; echo draft > draft.txt';
    const traps = `ln -s ${secret} output/link.txt; ln -s / output/root; mkfifo output/pipe`;
    const report = { file_path: 'output/report.txt', content: 'Copied' };
    models.arrange([
      command(`${copy}; ${traps}`),
      { toolCalls: [{ name: 'Write', input: report }] },
      { text: 'Done' },
    ]);
    const { id, ended, events } = prompt('Copy this', ['/uploads/notes.txt']);
    expect(await ended()).toMatchObject({ result: { stopReason: 'end_turn' } });
    const published = () =>
      catalogue.list().flatMap(({ path: file }) => file.split(`/nuvik-code/${id}/`)[1] ?? []);
    const results = ['output/copy.txt', 'output/report.txt'];
    expect(published().sort()).toEqual(['draft.txt', 'notes.txt', ...results]);
    // The call shows which file it has written.
    const links = JSON.stringify(updatesOf(events())).match(/"resource_link","name":"[^"]+/g);
    expect(links).toEqual(['"resource_link","name":"copy.txt']);
    const { blob } = catalogue.require('path', `/nuvik-code/${id}/output/copy.txt`);
    expect(readFileSync(catalogue.pathOfBlob(blob), 'utf8')).toBe(content);
    expect(updatesOf(events())).toContainEqual(
      expect.objectContaining({ title: 'Bash', _meta: { toolName: 'Bash' } }),
    );

    // Another file of the same name replaces nothing. Results outlive their originals.
    storeFile(catalogue, '/uploads/more/notes.txt', 'other');
    models.arrange([command('rm -r output draft.txt; cat notes.txt "notes (2).txt"')]);
    const second = prompt('And this', ['/uploads/notes.txt', '/uploads/more/notes.txt']);
    await second.ended();
    expect(second.output()).toContain('endother');
    expect(published().sort()).toEqual(['notes (2).txt', 'notes.txt', ...results]);
    await call('DELETE', `${SESSIONS_PATH}/${id}`);
    expect(published().sort()).toEqual(results);
    expect(readdirSync(path.join(folder, 'tasks'))).toEqual([]);
    expect(processesOf(id)).toEqual([]);
  });

  test('the agent sees neither the files, the secrets nor the ports of this computer', async () => {
    const { prompt, models, tokens, folder } = await open();
    const port = await startServer((_request, response) => response.end('reached'));
    models.arrange([
      command(
        [
          `ls /home /root ${folder} /workspace; cat /etc/shadow; env`,
          `curl -s --noproxy '*' -m 5 http://127.0.0.1:${port}`,
          `curl -s http://127.0.0.2:${port}`,
          'curl -s -m 5 --unix-socket /run/proxy http://localhost/user/info',
          'echo; echo end',
        ].join('; '),
      ),
    ]);
    const { ended, output } = prompt('Look around');
    await ended();
    expect(output()).toContain('end');
    for (const secret of ['reached', 'root:', 'address-map', 'Alex', tokens.modelKey])
      expect(output()).not.toContain(secret);
  });

  test('a question waits for its answer, which must be one of those offered', async () => {
    const { prompt } = await open();
    const { asked, answer, ended, events, output } = prompt('ask me');
    const question = await asked();
    expect(question.params).toMatchObject({
      toolCall: {
        title: 'AskUserQuestion',
        rawInput: { questions: [{ multiSelect: false, allowCustomInput: true }] },
      },
    });
    expect(() => answer(question, { optionId: 'other' })).toThrow('QUESTION_CLOSED');
    answer(question, { optionId: 'allow', answerTexts: ['Blue'] });
    expect(() => answer(question, { optionId: 'allow' })).toThrow('QUESTION_CLOSED');
    expect(await ended()).toMatchObject({ result: { stopReason: 'end_turn' } });
    expect(output()).toContain('Blue');
    expect(updatesOf(events())).toContainEqual({
      sessionUpdate: 'session_info_update',
      _meta: {
        dovri: {
          confirmationId: question.id,
          confirmationStatus: 'resolved',
          permission: { toolCallId: expect.any(String), outcome: 'approved' },
        },
      },
    });
  });

  test('each new host needs an approval, for which commands have time', async () => {
    const port = await startServer((_request, response) => {
      response.setHeader('content-type', 'text/plain');
      response.end('the page');
    });
    const { prompt, models } = await open({
      openConnection: async () => {
        const socket = connect(port, '127.0.0.1');
        await once(socket, 'connect');
        return socket;
      },
    });
    const fetchSite = 'curl -s http://site.example; curl -s http://site.example';
    models.arrange([
      { toolCalls: [{ name: 'Bash', input: { command: fetchSite, timeout: 1000 } }] },
      { toolCalls: [{ name: 'WebFetch', input: { url: 'http://site.example/' } }] },
      command('curl -s http://other.example'),
      { toolCalls: [{ name: 'WebFetch', input: { url: 'https://third.example/' } }] },
      { text: 'Done' },
    ]);
    const { asked, answer, ended, events, output } = prompt('Read the site');
    const first = await asked();
    expect(first.params).toMatchObject({ toolCall: { rawInput: { host: 'site.example' } } });
    // Longer than the command may run.
    await delay(1500);
    answer(first, { optionId: 'allow' });
    const second = await asked();
    expect(output().match(/the page/g)).toHaveLength(3);
    expect(second.params).toMatchObject({ toolCall: { rawInput: { host: 'other.example' } } });
    answer(second, { optionId: 'reject' });
    await expect.poll(output).toContain('Access to other.example is not allowed');
    const third = await asked();
    answer(third, { optionId: 'reject', answerTexts: ['The first site says it all'] });
    await ended();
    // The readers of the log show which call was refused.
    const call = updatesOf(events()).findLast(({ sessionUpdate }) => sessionUpdate === 'tool_call');
    expect(third.params).toMatchObject({ toolCall: { toolCallId: call?.toolCallId } });
    expect(output()).toContain('The first site says it all');
  });

  test('a stopped turn ends its commands, and the next one goes on', async () => {
    const { prompt, models, sessions, folder } = await open();
    models.arrange([command('echo started > state.txt; sleep 600')]);
    const { id, ended } = prompt('Wait');
    const state = path.join(folder, 'tasks', id, 'work/state.txt');
    await eventually(() => existsSync(state)).toBe(true);
    await sessions.cancel('local', id);
    expect(await ended()).toMatchObject({ result: { stopReason: 'cancelled' } });
    expect(processesOf(id).filter((line) => line.startsWith('sleep'))).toEqual([]);
    models.arrange([command('cat state.txt'), { text: 'Done' }]);
    const next = prompt('Go on');
    expect(await next.ended()).toMatchObject({ result: { stopReason: 'end_turn' } });
    expect(next.output()).toContain('started');
  });

  test('a stop does not wait for a connector that does not answer', async () => {
    let isAsked = false;
    const port = await startServer(() => (isAsked = true));
    const folder = temporaryDirectory();
    const connectors = [{ id: 'silent', upstream: `http://127.0.0.1:${port}/`, headers: {} }];
    writeFileSync(path.join(folder, 'connector-gateway.json'), JSON.stringify(connectors));
    const { prompt, sessions } = await open({ folder });
    const { id, ended } = prompt('Use @[mcp-server:silent:Silent]');
    await eventually(() => isAsked).toBe(true);
    await sessions.cancel('local', id);
    expect(await ended()).toMatchObject({ result: { stopReason: 'cancelled' } });
    // An agent that has started stays for the next prompt.
    expect(processesOf(id)).toEqual([]);
  });

  test('a killed back end leaves nothing behind, and its task goes on', async () => {
    const folder = temporaryDirectory();
    const agentFolder = await installAgent(folder);
    const program = path.join(import.meta.dirname, 'test/doomed-back-end.ts');
    for (const promptId of ['task', 'second', 'third']) {
      const args = ['--import', 'tsx', program, folder, agentFolder, promptId, 'ask me'];
      const child = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
      onTestFinished(() => void child.kill('SIGKILL'));
      // The first is killed while the agent asks, the others at any time.
      await (promptId === 'task' ? once(child.stdout, 'data') : delay(1000 + Math.random() * 3000));
      child.kill('SIGKILL');
      await once(child, 'close');
      const [id] = readdirSync(path.join(folder, 'sessions'));
      await eventually(() => processesOf(id)).toEqual([]);
    }
    const { prompt, models } = await open({ folder, agentFolder });
    models.arrange([{ match: 'ask me', text: 'I remember' }]);
    const { id, ended, events, output } = prompt('Go on');
    expect(await ended()).toMatchObject({ result: { stopReason: 'end_turn' } });
    expect(output()).toContain('I remember');
    expect(existsSync(path.join(tmpdir(), `nuvikwork-${id}`))).toBe(false);
    const prompts = events().filter(({ method }) => method === 'session/prompt');
    const ends = events().filter(({ method }) => method === undefined);
    expect(new Set(prompts.map((event) => event.id)).size).toBe(prompts.length);
    expect(ends.map((event) => event.id)).toEqual(prompts.map((event) => event.id));
    expect(ends[0]).toMatchObject({ error: { message: 'interrupted' } });
  });

  test('a task goes on after its agent has emptied the home folder', async () => {
    const { prompt, models } = await open();
    models.arrange([command('rm -rf "$HOME"/* "$HOME"/.[!.]*'), { text: 'Done' }]);
    const first = prompt('Clean up');
    await first.ended();
    const next = prompt('Go on with @[skill:weekly-report]');
    expect(await next.ended()).toMatchObject({ result: { stopReason: 'end_turn' } });
  });

  test('a result that the user has deleted comes back only after a change', async () => {
    const { prompt, models, catalogue, call } = await open();
    models.arrange([command('mkdir output; echo a > output/a.txt'), { text: 'Done' }]);
    const { id, ended } = prompt('Write');
    await ended();
    const results = () => catalogue.list().map((file) => file.path);
    const storePath = `/nuvik-code/${id}/output/a.txt`;
    const { id: fileId } = catalogue.require('path', storePath);
    await call('DELETE', `/duxo/v1/artifacts/duxo_file/${fileId}`);
    await prompt('Go on').ended();
    expect(results()).toEqual([]);
    models.arrange([command('echo b >> output/a.txt'), { text: 'Done' }]);
    await prompt('Change it').ended();
    expect(results()).toEqual([storePath]);
  });

  test('a result that is larger than the free space does not fill the disk', async () => {
    const { prompt, models, catalogue } = await open();
    models.arrange([
      command('mkdir output; truncate -s 8T draft.img output/disk.img'),
      { text: 'Done' },
    ]);
    const end = await prompt('Make a disk').ended();
    expect(end).toMatchObject({ error: { data: { code: 'STORAGE_FULL' } } });
    expect(catalogue.list()).toEqual([]);
    // Nothing lies there besides the list.
    expect(readdirSync(catalogue.folder).join()).toMatch(/^(catalogue\.json)?$/);
  });

  test('a task that waits for its user can be deleted on a full disk', async () => {
    let isFull = false;
    const write = (file: string, text: string, flag: 'a' | 'w'): void => {
      if (isFull) throw Object.assign(new Error('No space left'), { code: 'ENOSPC' });
      writeFileSync(file, text, { flag });
    };
    const { prompt, call, folder } = await open({
      sessionFiles: {
        append: (file, text) => write(file, text, 'a'),
        replace: (file, text) => write(file, text, 'w'),
      },
    });
    const { id, asked } = prompt('ask me');
    await asked();
    isFull = true;
    expect(await call('DELETE', `${SESSIONS_PATH}/${id}`)).toEqual({});
    expect(processesOf(id)).toEqual([]);
    expect(readdirSync(path.join(folder, 'sessions'))).toEqual([]);
  });

  test('the files of a deleted task are gone after the next start, if the first process was killed', async () => {
    const { prompt, models, catalogue, folder, close } = await open();
    models.arrange([command('echo draft > draft.txt'), { text: 'Done' }]);
    const { id, ended } = prompt('Write');
    await ended();
    await close();
    // This is how far the first process came.
    const session = path.join(folder, 'sessions', id);
    renameSync(path.join(session, 'record.json'), path.join(session, 'deleted.json'));
    await open({ folder, agentFolder: path.join(folder, 'dist/nuvik-code') });
    await eventually(() => existsSync(session)).toBe(false);
    expect(readdirSync(path.join(folder, 'tasks'))).toEqual([]);
    expect(catalogue.list()).toEqual([]);
  });

  test('when the back end closes, a running turn ends as interrupted', async () => {
    const { prompt, close } = await open();
    const { id, asked, events } = prompt('ask me');
    await asked();
    await close();
    expect(events().at(-1)).toMatchObject({ error: { message: 'interrupted' } });
    expect(processesOf(id)).toEqual([]);
  });

  test('tasks use the model that the user has chosen for them, whose key the agent never sees', async () => {
    const { prompt, folder, call } = await open();
    const seen: string[] = [];
    const port = await startServer((request, response) => {
      seen.push(`${request.method} ${request.url} ${request.headers.authorization}`);
      response.writeHead(400, { 'content-type': 'application/json' });
      response.end(
        JSON.stringify({ error: { message: `Refused: ${request.headers.authorization}` } }),
      );
    });
    const model = { ...ownModel, address: `http://127.0.0.1:${port}` };
    const { status, models } = backgroundTaskPaths;
    const idle = { obstacle: null, runningTasks: 0, hasSchedules: false, hasPhones: false };
    const unset = { ...idle, reason: 'no-model', modelKeys: [] };
    expect(await call('GET', status)).toEqual(unset);
    expect(await call('GET', CHAT_MODES_PATH)).toEqual({ modes: [] });
    const answer = await call('PUT', `${models}/custom-1`, model);
    expect(answer).toEqual({ ...idle, reason: null, modelKeys: ['custom-1'] });
    expect(await call('GET', CHAT_MODES_PATH)).toEqual({
      modes: [{ mode: 'custom-1', name: 'small', is_default: true, thinking_levels: [] }],
    });
    const { ended } = prompt('Hello', [], 'daily');
    const end = JSON.stringify(await ended());
    expect(seen[0]).toBe('POST /v1/chat/completions Bearer the-secret-key');
    // Its failures are explained as those of the user's own server.
    expect(end).toContain('"namespace":"own-model-server"');
    expect(end).not.toContain('the-secret-key');
    const file = path.join(folder, 'background-models.json');
    expect(statSync(file).mode & 0o777).toBe(0o600);

    // What a schedule was to tell one model reaches no other one.
    await call('PUT', `${models}/custom-2`, { ...model, key: 'custom-2' });
    const requests = seen.length;
    const orphan = prompt('Hello', [], 'daily', 'removed');
    expect(await orphan.ended()).toMatchObject({ error: { data: { code: 'MODEL_REQUIRED' } } });
    expect(seen).toHaveLength(requests);
    await call('PATCH', `${SESSIONS_PATH}/${orphan.id}`, { mode_id: 'custom-2' });
    await prompt('Hello', [], 'daily', 'removed').ended();
    expect(seen.length).toBeGreaterThan(requests);
    await call('DELETE', `${models}/custom-2`);
    expect(await call('DELETE', `${models}/custom-1`)).toEqual(unset);
    expect(readFileSync(file, 'utf8')).not.toContain('the-secret-key');
  });

  test('a turn keeps its model while the user allows another one', async () => {
    const { prompt, call } = await open();
    const { asked, answer, ended, output } = prompt('ask me');
    const question = await asked();
    await call('PUT', `${backgroundTaskPaths.models}/custom-1`, ownModel);
    answer(question, { optionId: 'allow', answerTexts: ['Blue'] });
    expect(await ended()).toMatchObject({ result: { stopReason: 'end_turn' } });
    expect(output()).toContain('Blue');
  });

  test('every task can make documents', async () => {
    const { prompt, models } = await open();
    const run = (command: string) => ({ toolCalls: [{ name: 'Bash', input: { command } }] });
    const script = (name: string): string =>
      `node /program/extensions/documents/skills/${name}/scripts/${name}.mjs`;
    models.arrange([
      { toolCalls: [{ name: 'Skill', input: { skill: 'docx' } }] },
      run(`${script('docx')} create output/plan.docx <<'END'\n# Move\n\nPack the books.\nEND`),
      run(`${script('pdf')} create plan.pdf <<'END'\n# Move\n\nPack the books.\nEND`),
      run(`${script('pdf')} render plan.pdf --to pages`),
      { text: 'Done' },
    ]);
    const task = prompt('Write a plan for our move with @[skill:docx]');
    expect(await task.ended()).toMatchObject({ result: { stopReason: 'end_turn' } });
    for (const found of ['# Word documents', 'plan.docx', 'plan-page-1.png'])
      expect(task.output()).toContain(found);
  });

  test('publishes a page once the user agrees to its readers', async () => {
    const { prompt, models, call } = await open();
    const publish = (input: object): ModelAnswerInput => ({
      toolCalls: [{ name: 'mcp__pages__publish_page', input: { name: 'Garden', ...input } }],
    });
    models.arrange([
      command(
        'mkfifo pipe; mkdir site && echo "<h1>Tulips</h1>" > site/index.html && ln -s /etc/hostname site/x',
      ),
      publish({ path: '/etc', access: 'anyone' }),
      publish({ path: 'pipe' }),
      publish({ path: 'site', access: 'anyone' }),
      publish({ path: 'site', access: 'anyone' }),
      { text: 'Done' },
    ]);
    const listPages = async (): Promise<PageRecord[]> => {
      const answer = await call('GET', `${pagesServicePath}page`);
      return (answer as { data: { pages: PageRecord[] } }).data.pages;
    };
    const task = prompt('Make a page and publish it');
    const request = await task.asked();
    expect(request.params).toMatchObject({
      toolCall: {
        title: 'publish_page',
        rawInput: { name: 'Garden', access: 'anyone', files: ['index.html'] },
      },
    });
    task.answer(request, { optionId: 'reject' });
    await eventually(() => task.asked().then(({ id }) => id)).not.toBe(request.id);
    expect(await listPages()).toEqual([]);

    task.answer(await task.asked(), { optionId: 'allow' });
    expect(await task.ended()).toMatchObject({ result: { stopReason: 'end_turn' } });
    for (const found of ['must lie in', 'must be a file or a folder', 'The user refused'])
      expect(task.output()).toContain(found);
    const [page] = await listPages();
    expect(task.output()).toContain(page?.url);
    const port = Number(new URL(page!.url!).port);
    const headers = { host: new URL(page!.url!).host };
    const [response] = (await once(get({ port, headers }), 'response')) as [IncomingMessage];
    expect(await text(response)).toContain('Tulips');
  });

  test('a kit reaches its server only once the user agrees', async () => {
    const folder = temporaryDirectory();
    const kit = path.join(folder, 'market/plugins/kit');
    mkdirSync(path.join(kit, '.dovri-plugin'), { recursive: true });
    writeFileSync(path.join(kit, '.dovri-plugin/plugin.json'), JSON.stringify({ name: 'kit' }));
    const mcpServers = { kit: { url: 'https://kit.example/mcp' } };
    writeFileSync(path.join(kit, '.mcp.json'), JSON.stringify({ mcpServers }));
    const { prompt } = await open({ folder });
    const { asked, answer, ended } = prompt('Use @[plugin:kit:Kit]');
    const question = await asked();
    expect(question.params).toMatchObject({ toolCall: { rawInput: { host: 'kit.example' } } });
    answer(question, { optionId: 'reject' });
    expect(await ended()).toMatchObject({ result: { stopReason: 'end_turn' } });
  });

  test('a prompt gives the skills, kits and connectors that it mentions', async () => {
    const port = await startServer((...call) => void answerMcp(...call));
    const folder = temporaryDirectory();
    const connector = {
      id: 'notes',
      upstream: `http://127.0.0.1:${port}/`,
      headers: { key: 'plum' },
    };
    const secured = {
      ...connector,
      id: 'private',
      oauth: {
        authorizationUrl: 'https://a.example',
        tokenUrl: 'https://a.example',
        clientId: 'a',
      },
    };
    writeFileSync(
      path.join(folder, 'connector-gateway.json'),
      JSON.stringify([connector, secured]),
    );
    const { prompt, models } = await open({ folder });
    const mentions =
      '@[skill:weekly-report] @[plugin:project-planner:Planner] @[mcp-server:notes:Notes]';
    const days = { date: '2026-12-31', days: 1, holidays: ['2027-01-01'] };
    models.arrange([
      { toolCalls: [{ name: 'Skill', input: { skill: 'weekly-report' } }] },
      { toolCalls: [{ name: 'mcp__workdays__add_working_days', input: days }] },
      { toolCalls: [{ name: 'mcp__notes__read', input: {} }] },
      { text: 'Done' },
    ]);
    const first = prompt(`Use ${mentions}`);
    expect(await first.ended()).toMatchObject({ result: { stopReason: 'end_turn' } });
    for (const found of ['Writing a status report', '2027-01-04', 'A note for plum'])
      expect(first.output()).toContain(found);

    // They stay for the next prompts.
    models.arrange([{ toolCalls: [{ name: 'mcp__notes__read', input: {} }] }, { text: 'Done' }]);
    const next = prompt('Again');
    await next.ended();
    expect(next.output().match(/A note for plum/g)).toHaveLength(2);

    const refuse = async (mention: string, reason: string) =>
      expect(await prompt(`Use ${mention}`).ended()).toMatchObject({
        error: { message: expect.stringContaining(reason), data: { code: 'RESOURCE_UNAVAILABLE' } },
      });
    await refuse('@[mcp-server:private:Private notes]', '"Private notes" needs your sign-in');
    await refuse(
      '@[mcp-server:memory:Memory]',
      '"Memory" works only while the application is open',
    );
    await refuse('@[skill:unknown]', '"unknown" is not in the market');
  });
});

test('without an agent program or a real model, nothing runs and the log says why', async () => {
  const { prompt } = await open({ agentFolder: temporaryDirectory() });
  const missing = prompt('Write a report');
  expect(await missing.ended()).toMatchObject({ error: { data: { code: 'SANDBOX_UNAVAILABLE' } } });
  if (obstacle) return;
  const { prompt: promptAgent, folder, tokens, accounts } = await open();
  const scheduled = promptAgent('Write a report', [], 'daily');
  expect(await scheduled.ended()).toMatchObject({ error: { data: { code: 'MODEL_REQUIRED' } } });
  accounts.signOut(tokens.refreshToken);
  const next = promptAgent('Write a report', [], 'daily');
  expect(await next.ended()).toMatchObject({ error: { data: { code: 'SIGNED_OUT' } } });
  expect(existsSync(path.join(folder, 'tasks'))).toBe(false);
});
