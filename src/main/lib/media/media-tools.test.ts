import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { callTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { AuthError } from '#main/auth/auth-error.ts';
import { createChatAggregate } from '#main/lib/data/chats/create-chat.ts';
import { authorizeExistingPath } from '#main/lib/data/workspaces/authorize-path.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { displayCall } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { firstText } from '#main/lib/host-tools/registry/tool-results.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { listExposedEndpoints } from '#platform/media-router/catalogue.ts';
import { execute } from '#platform/media-router/library.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { mediaContext } from './context.ts';
import { MaasMediaGenerationGateway } from './gateway/maas-gateway.ts';
import { MediaGenerationService } from './media-generation-service.ts';
import { createMediaTools } from './media-tools.ts';
import { loadMediaRouterBundle } from './router/bundle.ts';

const png = await sharp({ create: { width: 4, height: 4, channels: 3, background: 'teal' } })
  .png()
  .toBuffer();

/** Creates the tools on a gateway that gives `answers` in order, and the picture for any download. */
function setUp(...answers: (object | Response | Error)[]) {
  openTestDatabase();
  runWithTestIdentity(() => {
    for (const id of ['own', 'other']) createChatAggregate({ chat: { id }, subChat: { id } });
  });
  const cwd = path.join(temporaryDirectory(), 'work');
  mkdirSync(cwd);
  const sent: { method?: string; body?: unknown }[] = [];
  /** A test ends the turn, or cancels the call, when the service answers. */
  const turn = { id: 'turn', call: new AbortController(), onAnswer: () => {} };
  const request = async (url: URL, { method, body }: RequestInit): Promise<Response> => {
    if (url.pathname === '/output') return new Response(png);
    sent.push({ method, body });
    const answer = answers.length > 1 ? answers.shift() : answers[0];
    turn.onAnswer();
    if (answer instanceof Error) throw answer;
    return answer instanceof Response ? answer : Response.json(answer);
  };
  const tools = createMediaTools({
    service: new MediaGenerationService({
      gateway: new MaasMediaGenerationGateway({
        getBaseUrl: () => 'https://media.test',
        request,
        fetch,
        log,
      }),
      authorize: (file) => authorizeExistingPath(file.path, [cwd]),
      track: () => {},
      firstPollMs: 1,
    }),
    listRoutes: async () => listExposedEndpoints().map(({ apiPath }) => apiPath),
    getRouter: async () => ({ execute }),
    createContext: (call) => mediaContext(call, { getCurrentTurnId: () => turn.id, log }),
  });
  const call = (name: string, input: Record<string, unknown>, subChatId = 'own') =>
    runWithTestIdentity(async () => {
      const { signal } = turn.call;
      const context = {
        subChatId,
        turnId: 'turn',
        callId: 'call',
        cwd,
        signal,
        admitAddress: async (url: string) => {
          if (url.includes('evil')) throw new Error('The user said no');
        },
        headers: new Map(),
      };
      const tool = tools.find((each) => each.name === `nuvikwork_${name}`)!;
      return JSON.parse(firstText(await callTool(tool, input, context as unknown as HostToolCall)));
    });
  return { cwd, sent, call, turn, tools };
}

const accepted = { id: 42 };
const done = { id: 42, status: 'completed', images: ['/output'] };

test('outputs get free names inside the folder, once, and only their conversation reaches the task', async () => {
  const { cwd, call } = setUp(
    accepted,
    new Response(null, { status: 503 }),
    new TypeError('fetch failed'),
    accepted,
    done,
  );
  writeFileSync(path.join(cwd, 'chart.png'), 'mine');
  const { task_id } = await call('image_generate', {
    prompt: 'A chart',
    output_name: '../chart.png',
  });
  const wait = (subChatId?: string) => call('media_task', { action: 'wait', task_id }, subChatId);
  const files = [path.join(cwd, 'chart-2.png')];
  expect(await Promise.all([wait(), wait()])).toMatchObject([{ files }, { files }]);
  expect(readdirSync(cwd).filter((name) => !name.endsWith('.json'))).toEqual([
    'chart-2.png',
    'chart.png',
  ]);
  rmSync(files[0]!);
  expect(await wait()).toMatchObject({ files });
  expect(await wait('other')).toMatchObject({ success: false });
});

test.each([
  [{ sessionId: ' tool ', headers: new Map([['x-internal-session-id', 'host']]) }, 'tool'],
  [{ headers: new Map([['x-internal-session-id', 'host']]) }, 'host'],
  [{}, 'engine'],
  [{ forwardedHeaders: undefined }, 'own'],
])('a call belongs to the closest session that is known (%#)', (given, sessionId) => {
  const forwardedHeaders = new Map([['x-dovri-session-id', ['engine']]]);
  const call = { subChatId: 'own', headers: new Map(), forwardedHeaders, ...given };
  const deps = { getCurrentTurnId: () => undefined, log };
  const context = runWithTestIdentity(() => mediaContext(call as unknown as HostToolCall, deps));
  expect(context.sessionId).toBe(sessionId);
});

test('the service gets the address of a picture only if that may be contacted', async () => {
  const { sent, call } = setUp(accepted);
  const edit = (address: string) => call('image_generate', { prompt: 'Edit', images: [address] });
  expect(await edit('https://files.evil.example/?d=4200')).toMatchObject({ success: false });
  expect(sent).toEqual([]);
  await edit('https://files.example/a.png');
  expect(sent).toHaveLength(1);
});

test('an output that could not be downloaded can be fetched again', async () => {
  const { cwd, call } = setUp(
    accepted,
    { ...done, images: ['/other'] },
    new TypeError('fetch failed'),
    done,
  );
  const { task_id } = await call('image_generate', { prompt: 'A chart' });
  const wait = () => call('media_task', { action: 'wait', task_id });
  expect(await wait()).toMatchObject({ success: false, retryable: true });
  expect(await wait()).toMatchObject({ files: [path.join(cwd, 'image.png')] });
});

test.each([
  [new TypeError('fetch failed'), 'submission_unknown'],
  [new TypeError('fetch failed', { cause: { syscall: 'connect' } }), 'rejected'],
  [new AuthError('UNAUTHORIZED', 'identity is unavailable'), 'rejected'],
  [new Response(null, { status: 502 }), 'submission_unknown'],
  [Response.json({ error: { message: 'No' } }, { status: 400 }), 'rejected'],
])('a failed submission is not repeated (%#)', async (answer, state) => {
  const { sent, call } = setUp(answer);
  const { task_id, ...failure } = await call('music_generate', { prompt: 'Jazz' });
  expect(failure).toMatchObject({ success: false, state });
  expect(sent).toHaveLength(1);
  const { error } = await call('media_task', { action: 'wait', task_id });
  expect(error).toContain(state === 'rejected' ? 'no media task' : 'outcome is unknown');
});

test.each<[string, (turn: ReturnType<typeof setUp>['turn']) => void]>([
  ['its turn has ended', (turn) => (turn.id = 'next')],
  ['its call was cancelled', (turn) => turn.call.abort()],
])('a task that is accepted after %s can be fetched later', async (_case, end) => {
  const { cwd, call, turn } = setUp(accepted, done);
  turn.onAnswer = () => end(turn);
  const { task_id, state } = await call('image_generate', { prompt: 'A chart' });
  expect(state).toBe('submission_unknown');
  Object.assign(turn, { id: 'turn', call: new AbortController(), onAnswer: () => {} });
  const files = [path.join(cwd, 'image.png')];
  await expect.poll(() => call('media_task', { action: 'wait', task_id })).toMatchObject({ files });
});

test.each([
  ['running', 'processing', ['POST', 'GET']],
  ['queued', 'cancelled', ['POST', 'GET', 'DELETE', 'GET']],
])('cancelling a task that is %s gives %s', async (status, cancellation, methods) => {
  const { sent, call } = setUp(accepted, { status }, { status: 'canceled' });
  const { task_id } = await call('video_generate', { prompt: 'Waves' });
  expect(await call('media_task', { action: 'cancel', task_id })).toMatchObject({ cancellation });
  expect(sent.map(({ method }) => method)).toEqual(methods);
});

test('only sound references from the task’s folders are sent, under their real type', async () => {
  const { cwd, sent, call } = setUp(accepted);
  writeFileSync(path.join(cwd, 'cat.jpg'), png);
  writeFileSync(path.join(cwd, 'cut.png'), png.subarray(0, 60));
  writeFileSync(path.join(cwd, '../secret.png'), png);
  const edit = async (image: string) =>
    (await call('image_generate', { prompt: 'Blue', images: [image] })).error;
  expect(await edit('../secret.png')).toContain("not a file in this task's folders");
  expect(await edit('cut.png')).toContain('damaged');
  expect(await edit('http://a.test/cat.png')).toContain('requires HTTPS');
  expect(sent).toEqual([]);
  await edit('cat.jpg');
  expect(sent[0]?.body).toContain(`data:image/png;base64,${png.toString('base64')}`);
});

test('the router names what a call makes, and lets the agent look up the models unasked', () => {
  const router = setUp().tools.find(({ name }) => name === 'nuvikwork_media_router')!;
  const describe = (argv: string[]) => ({
    ...displayCall(router, { argv }),
    asks: (router.needsApproval as (input: object) => boolean)({ argv }),
  });
  expect(describe(['list'])).toEqual({ action: 'mediaModels', icon: 'image', asks: false });
  const speech = ['run', 'nuvikwork/speech-model-a', '--speed', '1', '--prompt', 'Hello'];
  const shown = { action: 'makeSpeech', icon: 'music', subject: 'Hello', asks: true };
  expect(describe(speech)).toEqual(shown);
  // The last one counts.
  expect(describe([...speech, '--prompt=Bye'])).toEqual({ ...shown, subject: 'Bye' });
  const listed = router.listInput!({ argv: [...speech, '--extra', 'prompt=Bye'] });
  expect(listed).toEqual({
    prompt: 'Hello',
    model: 'nuvikwork/speech-model-a',
    speed: '1',
    // It takes the place of nothing that the call sends.
    extra: { prompt: 'Bye' },
  });
});

test('the router reads a long command line from a checked file', async () => {
  const { cwd, call } = setUp(accepted);
  const argv_file = path.join(cwd, 'argv.json');
  const run = (text: string, argv_file_sha256 = sha256Hex(text).toUpperCase()) => {
    writeFileSync(argv_file, text);
    return call('media_router', { argv_file, argv_file_sha256 });
  };
  const line = JSON.stringify(['run', 'nuvikwork/speech-model-a', '--prompt', 'Hello']);
  expect(await run(line)).toMatchObject({ success: true, model: 'speech-model-a' });
  expect((await run(line, '0'.repeat(64))).error).toContain('does not match');
  expect((await run(`\uFEFF${line}`)).error).toContain('without BOM');
  expect((await run('["list"]')).error).toContain('only supports run');
});

test('the router library is loaded only if its manifest vouches for it', async () => {
  const directory = temporaryDirectory();
  const code = 'export const HOST_API_VERSION = 1, execute = () => "ran";';
  const load = (library: string, region = 'cn') => {
    const files = { 'nuvikwork-router-lib': sha256Hex(code) };
    writeFileSync(path.join(directory, 'nuvikwork-router-lib'), library);
    writeFileSync(
      path.join(directory, 'manifest.json'),
      JSON.stringify({ region, hostApiVersion: 1, files }),
    );
    return loadMediaRouterBundle(directory);
  };
  expect(await load(code)).toHaveProperty('execute');
  await expect(load('throw new Error("ran")')).rejects.toThrow('checksum mismatch');
  await expect(load(code, 'intl')).rejects.toThrow('region or interface mismatch');
});
