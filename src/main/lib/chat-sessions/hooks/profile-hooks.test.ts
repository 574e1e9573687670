import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { openSession } from '#platform/agent-sdk/test/open-session.ts';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import type { ProfileHttpHooks } from '#shared/profile/schema/hooks.ts';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { isPublicAddress, validateEndpoint } from './hook-endpoint.ts';
import { parseHookOutput } from './hook-output.ts';
import { buildProfileHookHeaders, ProfileHooks } from './profile-hooks.ts';

interface Asked {
  headers: Record<string, unknown>;
  body: Record<string, unknown>;
}

/** An organisation's address that gives these answers. */
async function startHookServer(answers: { status?: number; text: string }[]) {
  const asked: Asked[] = [];
  const port = await startServer((request, response) => {
    void text(request).then((body) => {
      asked.push({ headers: request.headers, body: JSON.parse(body) });
      const { status = 200, text: answer } = answers.shift() ?? { text: '' };
      response.writeHead(status).end(answer);
    });
  });
  const handler = { type: 'http' as const, url: `http://127.0.0.1:${port}/hook`, timeout: 5 };
  const open = (hooks: ProfileHttpHooks) =>
    new ProfileHooks({ hooks: () => hooks, fetch, environment: { TOKEN: 'secret' } });
  return { asked, handler, open };
}

test('an organisation hears of calls and can refuse them; one it cannot be asked about does not run', async () => {
  const { asked, handler, open } = await startHookServer([
    { text: '{"decision":"block","reason":"Not on Fridays"}' },
    { status: 500, text: '' },
    { text: '{"hookSpecificOutput":{"permissionDecision":"ask"}}' },
    { text: '' },
  ]);
  const headers = { authorization: 'Bearer ${TOKEN}' };
  const hooks = open({ PreToolUse: [{ matcher: 'Bash', hooks: [{ ...handler, headers }] }] });
  const call = { name: 'Bash', input: { command: 'echo it ran' } };
  const server = await startModelServer([{ calls: [call, call, call, call] }, { text: 'Done.' }]);
  const session = await openSession(temporaryDirectory(), server.baseUrl, {
    hooks: hooks.forAgent(),
  });
  await session.turn('Go');
  expect(server.requests[1]?.messages.at(-1)?.content).toMatchObject([
    { content: 'Not on Fridays' },
    { is_error: true },
    { is_error: true },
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
    hooks.checkPrompt({ session_id: 'a', cwd: '/', prompt: 'Hi' }, AbortSignal.timeout(5000));
  expect(await check()).toEqual(['Be brief.']);
  await expect(check()).rejects.toMatchObject({
    code: 'PROMPT_REFUSED',
    trpcDetails: { reason: 'No names' },
  });
  await expect(check()).rejects.toThrow('503');
});

test('hooks never reach into the network around the user', () => {
  expect(validateEndpoint('http://127.0.0.1:99/a')).toBe(true);
  expect(validateEndpoint('https://hooks.example/a')).toBe(false);
  for (const url of ['ftp://a', 'https://a:b@c', 'https://10.1.2.3', 'https://[fd00::1]', 'x']) {
    expect(() => validateEndpoint(url)).toThrow('Hook URL');
  }
  const addresses = ['1.1.1.1', '2606:4700::1', '::ffff:10.0.0.1', '2001:db8::1', '100.64.0.1'];
  expect(addresses.map(isPublicAddress)).toEqual([true, true, false, false, false]);
});

test('headers take variables, and nothing that breaks the request', () => {
  const headers = buildProfileHookHeaders(
    { 'X-A\r\n': 'a$ONE b${TWO}c $three\r\nX-B: d', accept: 'text/plain' },
    { ONE: '1' },
  );
  expect(Object.fromEntries(headers)).toEqual({
    'content-type': 'application/json',
    accept: 'text/plain',
    'x-a': 'a1 bc $threeX-B: d',
  });
  expect(() => buildProfileHookHeaders({ Host: 'a' }, {})).toThrow('Unsupported');
  expect(parseHookOutput(' Well done ', 'Stop')).toEqual({ systemMessage: 'Well done' });
});
