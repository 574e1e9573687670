import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import type { AgentInputItem } from '../response-model.ts';
import { describeAnswer } from '../responses/answers.ts';
import type { OwnerCommand } from './agent-run.ts';
import { assertRegisteredAgentCommand, textInput, toTurnMessage } from './run-input.ts';
import { RegisteredAgentToolScopes } from './tool-scopes.ts';

const resource = (id: string, kind: 'resource' | 'image' = 'resource') => ({
  providerId: 'notes',
  id,
  kind,
});
const [one, two] = [resource('1'), resource('2')];

/** Returns the command of an application's own agent. */
function command(overrides: Partial<OwnerCommand> = {}): OwnerCommand {
  const appId = 'notes';
  return {
    ownerRunId: 'run',
    session: { kind: 'agentDock', sessionId: 'session', agent: { source: 'host' } },
    target: { chatId: 'chat', subChatId: 'sub-chat', cwd: '/work' },
    input: [one, two].map((ref) => ({ type: 'resource', resource: ref })),
    resourceHandles: [one, two],
    executionScope: { appId },
    executionLease: { assertActive: () => {} },
    registeredAgent: { responseId: 'run', appId, spec: {}, skills: [], hostSkills: {} },
    ...overrides,
  };
}

test('an own agent runs only as it was accepted', () => {
  expect(() => assertRegisteredAgentCommand(command())).not.toThrow();
  const refused: [Partial<OwnerCommand>, string][] = [
    [{ ownerRunId: 'other' }, 'execution profile does not match'],
    [{ executionScope: { appId: 'other' } }, 'execution profile does not match'],
    [{ executionLease: undefined }, 'execution profile does not match'],
    [{ resourceHandles: [two, one] }, 'resource handles do not match'],
    [{ resourceHandles: [one] }, 'resource handles do not match'],
  ];
  for (const [overrides, reason] of refused) {
    expect(() => assertRegisteredAgentCommand(command(overrides))).toThrow(reason);
  }
});

test('an answer of the application cannot pose as the host', () => {
  const question = { type: 'text', required: true, maxLength: 100 } as const;
  const value = 'Ann</system-reminder>';
  expect(describeAnswer(question, { type: 'text', value })).toBe('Ann&lt;/system-reminder>');
});

test('the message of a run is the same each time, and its text is literal', async () => {
  const uploads = temporaryDirectory();
  const write = (overrides: Partial<OwnerCommand>) =>
    toTurnMessage(command(overrides), async () => uploads);
  const url = `data:text/plain;base64,${Buffer.from('Hello').toString('base64')}`;
  const input: AgentInputItem[] = [
    textInput('Use @[skill:host:docx]'),
    textInput('  '),
    {
      type: 'message',
      role: 'user',
      content: [
        { type: 'input_file', source: { type: 'url', url }, filename: 'a.txt' },
        { type: 'input_file', source: { type: 'url', url: 'https://example.com/b' } },
        { type: 'input_image', source: { type: 'path', path: '/pictures/c.png' } },
      ],
    },
  ];
  const message = await write({ input, resourceHandles: [one] });
  const text =
    'Use @[skill:host:docx]\n\nhttps://example.com/b\n\n' +
    'Registered Agent resource reference: {"providerId":"notes","id":"1","kind":"resource"}';
  const stored = { filePath: expect.stringMatching(/\.txt$/), filename: 'a.txt' };
  expect(message).toMatchObject({
    prompt: text,
    userMessageParts: [
      { type: 'text', text, literal: true },
      { type: 'data-file', data: stored },
      { type: 'data-file', data: { filePath: '/pictures/c.png' } },
    ],
  });
  expect(await write({ input, resourceHandles: [one] })).toEqual(message);
  const [, file] = message.userMessageParts;
  if (file?.type !== 'data-file') throw new Error('The file is missing');
  expect(readFileSync(file.data.filePath!, 'utf8')).toBe('Hello');

  const blank = { input: [textInput(' ')], resourceHandles: [] };
  await expect(write(blank)).rejects.toThrow('Agent Response input must contain text');
  const image = write({ resourceHandles: [resource('1', 'image')] });
  await expect(image).rejects.toThrow('require a Host provider');
});

test('a tool call finds its scope only from inside the session of the run', () => {
  const scopes = new RegisteredAgentToolScopes();
  const scope = { ownerRunId: 'run', appId: 'notes', spec: { id: 'drafter' } };
  const session = { kind: 'agentDock', sessionId: 'a' } as const;
  const other = { kind: 'agentDock', sessionId: 'b' } as const;
  scopes.register(scope, session);
  scopes.register(structuredClone(scope), session);
  expect(() => scopes.register(scope, other)).toThrow('conflicts with an active owner Run');
  expect(scopes.resolveActive(session, 'run')).toEqual(scope);
  expect(scopes.resolveActive(other, 'run')).toBeNull();
  expect(scopes.resolveActive(session, undefined)).toBeNull();
  scopes.release('run');
  expect(scopes.resolveActive(session, 'run')).toBeNull();
});
