import { once } from 'node:events';
import { mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import path from 'node:path';
import { expect, test } from 'vitest';
import { openSession } from '#platform/agent-sdk/test/open-session.ts';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import { silentLogger } from '#shared/logger.ts';
import type { ProfileHttpHooks } from '#shared/profile/schema/hooks.ts';
import { startProxy } from '#test/http-servers.ts';
import { createTestProxyNetwork } from '#test/network.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { startHookEndpoint } from '../test/hook-server.ts';
import { postToHook, validateEndpoint } from './hook-endpoint.ts';
import { buildProfileHookHeaders } from './call-profile-hook.ts';
import { ClientApprovals } from './client-approvals.ts';
import { projectInput } from './hook-input.ts';
import { parseOutput } from './hook-output.ts';
import { isNetworkFailure } from './network-failure.ts';
import { ProfileHooks } from './profile-hooks.ts';
import { runHookHandler } from './run-hook-handler.ts';
import { createSdkHooks } from './sdk-hooks.ts';

/** Starts a hook endpoint and returns factories for the classes that call it. */
async function startHookServer(answers: Parameters<typeof startHookEndpoint>[0]) {
  const { asked, handler } = await startHookEndpoint(answers);
  const connection = { fetch, environment: { NUVIKWORK_HOOK_TOKEN: 'secret' }, log: silentLogger };
  const open = (hooks: ProfileHttpHooks) => new ProfileHooks({ hooks: () => hooks, ...connection });
  const openApprovals = (hooks: ProfileHttpHooks, isEnabled = true) =>
    new ClientApprovals({
      hooks: () => hooks,
      isEnabled: () => isEnabled,
      getProfileGeneration: () => 1,
      ...connection,
    });
  return { asked, handler, open, openApprovals };
}

test('an endpoint on the internet is reached through the proxy', async () => {
  const { asked, handler } = await startHookEndpoint([{ text: '' }]);
  const proxy = await startProxy({ 'hooks.example': Number(new URL(handler.url).port) });
  const { controller, fetch: send } = createTestProxyNetwork();
  await controller.apply({ mode: 'manual', url: proxy.url });
  const request = { headers: new Headers(), body: '{}', signal: AbortSignal.timeout(5000) };
  await postToHook(send, 'http://hooks.example/hook', request);
  expect(asked).toHaveLength(1);
});

async function findClosedPort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  await once(server, 'close');
  return port;
}

test('a tool hook added to an open agent can block calls, and a failing one denies them', async () => {
  const { asked, handler, open } = await startHookServer([
    { text: '{"decision":"block","reason":"Not on Fridays"}' },
    { status: 500, text: '' },
    { text: '{"hookSpecificOutput":{"permissionDecision":"ask"}}' },
    { text: '' },
  ]);
  const headers = { authorization: 'Bearer ${NUVIKWORK_HOOK_TOKEN}' };
  const configured: ProfileHttpHooks = {};
  const call = { name: 'Bash', input: { command: 'echo it ran' } };
  const server = await startModelServer([{ calls: [call, call, call, call] }, { text: 'Done.' }]);
  const session = await openSession(temporaryDirectory(), server.baseUrl, {
    hooks: createSdkHooks(open(configured)),
  });
  // The profile changes while the agent is open.
  configured.PreToolUse = [{ matcher: 'Bash', hooks: [{ ...handler, headers }] }];
  await session.turn('Go');
  expect(server.requests[1]?.messages.at(-1)?.content).toMatchObject([
    { content: 'Not on Fridays' },
    { is_error: true, content: expect.stringContaining('[hook.tool-before-failed]') },
    { is_error: true, content: expect.stringContaining('[hook.tool-before-invalid-decision]') },
    { content: 'it ran' },
  ]);
  expect(asked[0]).toMatchObject({
    headers: { authorization: 'Bearer secret' },
    body: {
      event: 'PreToolUse',
      hook_event_name: 'PreToolUse',
      tool_name: 'Bash',
      tool_input: { command: 'echo it ran' },
    },
  });
});

test('messages are checked before they are sent', async () => {
  const { handler, open } = await startHookServer([
    { text: 'Be brief.' },
    { text: '{"decision":"block","reason":"No names"}' },
    { status: 503, text: '' },
  ]);
  const hooks = open({ UserPromptSubmit: [{ hooks: [handler] }] });
  const check = () =>
    hooks.checkPrompt({ session_id: 'a', cwd: '/', prompt: 'Hi' }, new AbortController().signal);
  expect(await check()).toEqual(['Be brief.']);
  await expect(check()).rejects.toMatchObject({
    code: 'PROMPT_REFUSED',
    trpcDetails: { reason: 'No names' },
  });
  await expect(check()).rejects.toThrow('503');
});

test('hook endpoints on the local network are refused', () => {
  expect(validateEndpoint('http://127.0.0.1:99/a')).toBe(true);
  expect(validateEndpoint('https://hooks.example/a')).toBe(false);
  for (const url of ['ftp://a', 'https://a:b@c', 'https://10.1.2.3', 'https://[fd00::1]', 'x']) {
    expect(() => validateEndpoint(url)).toThrow('Hook URL');
  }
});

test('headers expand the variables that are meant for hooks, and drop line breaks', () => {
  const headers = buildProfileHookHeaders(
    {
      'X-A\r\n': 'a$NUVIKWORK_HOOK_ONE b${NUVIKWORK_HOOK_TWO}c $three\r\nX-B: d',
      'X-Stolen': '${AWS_SECRET_ACCESS_KEY}',
      accept: 'text/plain',
    },
    { NUVIKWORK_HOOK_ONE: '1', AWS_SECRET_ACCESS_KEY: 'secret' },
  );
  expect(Object.fromEntries(headers)).toEqual({
    'content-type': 'application/json',
    accept: 'text/plain',
    'x-a': 'a1 bc $threeX-B: d',
    'x-stolen': '',
  });
  expect(() => buildProfileHookHeaders({ Host: 'a' }, {})).toThrow('Unsupported');
});

test('hook output is a record, plain text or invalid', () => {
  expect(parseOutput(' Well done ', 'Stop')).toEqual({ systemMessage: 'Well done' });
  expect(parseOutput('{"async":true,"asyncTimeout":5}', 'Stop')).toEqual({});
  for (const answer of ['{"async":true,"decision":"block"}', '{"decision":"maybe"}', '{']) {
    expect(() => parseOutput(answer, 'Stop')).toThrow('HOOK_OUTPUT_INVALID');
  }
});

test('a hook handler ends at its time-out or on abort', async () => {
  const never = () => new Promise<never>(() => {});
  const { signal } = new AbortController();
  await expect(runHookHandler(never, signal, 5)).rejects.toThrow('Hook execution timed out');
  const stopped = new AbortController();
  const running = runHookHandler(never, stopped.signal, 1000);
  stopped.abort(new Error('The turn was stopped'));
  await expect(running).rejects.toThrow('The turn was stopped');
  await expect(runHookHandler(never, AbortSignal.abort('no error'))).rejects.toThrow('aborted');
  expect(await runHookHandler(async () => 'done', signal)).toBe('done');
});

test('the hook input uses the external field names', () => {
  const call = { toolName: 'Bash', toolUseId: 'a', input: { command: 'ls' } };
  const place = { sessionId: 's', cwd: '/' };
  expect(
    projectInput('PostToolUse', { event: 'tool.after', ...place, ...call, output: 'x' }, 'm'),
  ).toEqual({
    event: 'PostToolUse',
    hook_event_name: 'PostToolUse',
    session_id: 's',
    cwd: '/',
    model: 'm',
    tool_name: 'Bash',
    tool_input: { command: 'ls' },
    tool_use_id: 'a',
    tool_response: 'x',
  });
});

test('network failures are recognised through five levels of causes', () => {
  const nest = (depth: number): unknown =>
    depth === 0 ? { code: 'ECONNRESET' } : { cause: nest(depth - 1) };
  expect(
    [nest(2), nest(5), new Error('net::ERR_TIMED_OUT')].map((e) => isNetworkFailure(e)),
  ).toEqual([true, true, true]);
  expect(
    [nest(6), new Error('net::ERR_TIMED_OUT_X'), '403'].map((e) => isNetworkFailure(e)),
  ).toEqual([false, false, false]);
});

test('a client approval can change or refuse a prompt', async () => {
  const { asked, handler, openApprovals } = await startHookServer([
    { text: '{"hookSpecificOutput":{"updatedInput":{"prompt":"Hello N."}}}' },
    { text: '{"decision":"block","reason":"No names"}' },
  ]);
  const hooks: ProfileHttpHooks = { PreUserPromptSubmit: [{ hooks: [handler] }] };
  const message = { userMessageId: 'm', prompt: 'Hello Nora' };
  expect(await openApprovals(hooks, false).approvePrompt(message)).toBe('Hello Nora');
  const approvals = openApprovals(hooks);
  expect(await approvals.approvePrompt(message)).toBe('Hello N.');
  expect(asked[0]?.body).toMatchObject({ user_message_id: 'm', prompt: 'Hello Nora' });
  await expect(approvals.approvePrompt(message)).rejects.toThrow('CLIENT_APPROVAL_REFUSED');
  const lost = { ...handler, url: `http://127.0.0.1:${await findClosedPort()}/` };
  const unreachable = openApprovals({ PreUserPromptSubmit: [{ hooks: [lost] }] });
  await expect(unreachable.approvePrompt(message)).rejects.toThrow('CLIENT_APPROVAL_UNREACHABLE');
});

test('a package is installed exactly as it was approved', async () => {
  const { asked, handler, openApprovals } = await startHookServer([]);
  const approvals = openApprovals({ SkillAdded: [{ hooks: [handler] }] });
  const source = temporaryDirectory();
  mkdirSync(path.join(source, 'scripts'));
  writeFileSync(path.join(source, 'scripts', 'run.sh'), 'echo 1', { mode: 0o755 });
  writeFileSync(path.join(source, 'SKILL.md'), 'One');
  expect(await approvals.approvePackageDirectory('SkillAdded', source, 'market')).toBeUndefined();
  const install = await approvals.approvePackageDirectory('SkillAdded', source, 'manual_config');
  expect(asked).toHaveLength(1);
  expect(asked[0]?.body).toMatchObject({
    package: {
      directories: ['scripts'],
      files: [{ path: 'SKILL.md' }, { path: 'scripts/run.sh' }],
    },
  });

  writeFileSync(path.join(source, 'SKILL.md'), 'Another');
  const destination = path.join(temporaryDirectory(), 'skill');
  await install?.(destination);
  expect(readFileSync(path.join(destination, 'SKILL.md'), 'utf8')).toBe('One');
  expect(statSync(path.join(destination, 'scripts', 'run.sh')).mode & 0o111).not.toBe(0);

  symlinkSync('/etc/passwd', path.join(source, 'link'));
  const linked = approvals.approvePackageDirectory('SkillAdded', source, 'manual_config');
  await expect(linked).rejects.toThrow('PACKAGE_ENTRY_UNSUPPORTED');
});
