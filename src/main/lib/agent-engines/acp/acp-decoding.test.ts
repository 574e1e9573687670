import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { runProgram } from '#main/lib/system/run-program.ts';
import { DeadlineError } from '#shared/async/deadline.ts';
import { isEngineFailure } from '#shared/messages/engine-failure.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { AcpStopError, JsonRpcError } from '../failures/acp-errors.ts';
import { createAcpFailureDecoder } from '../failures/acp-failures.ts';
import { decodeAcpFormElicitation, decodeAcpUrlElicitation } from '../events/acp-elicitation.ts';
import { parseEngineInteractionQuestions } from './acp-questions.ts';
import { getAcpEngineProfile } from './engine-profiles.ts';
import { findProjectPrograms, hideProjectPrograms } from './engines/project-programs.ts';
import { readParentContextSnapshot } from './parent-context.ts';

const internal = (data: unknown, message = 'Internal error') =>
  new JsonRpcError('session/prompt', { code: -32_603, message, data });
const provider = (source: object) =>
  internal({
    nuvikwork: {
      providerFailure: { schemaVersion: 1, source: { namespace: 'provider', ...source } },
    },
  });

it.for([
  [
    'turn',
    provider({ httpStatus: 429 }),
    { kind: 'rate-limited', source: { namespace: 'provider' } },
  ],
  ['turn', provider({ httpStatus: 600 }), { kind: 'unknown', source: { code: -32_603 } }],
  [
    'turn',
    internal({ nuvikwork: { failure: { schemaVersion: 1, kind: 'network', message: 'Offline' } } }),
    { kind: 'network', safeMessage: 'Offline' },
  ],
  ['turn', new AcpStopError('refusal'), { kind: 'content-policy' }],
  [
    'turn',
    new JsonRpcError('session/prompt', { code: -32_000 }),
    { kind: 'authentication-required' },
  ],
  [
    'turn',
    internal({ service: 'session' }, ' usageLimitExceeded: x'),
    { kind: 'credit-exhausted', source: { httpStatus: 402 } },
  ],
  [
    'session-create',
    internal({ service: 'directory' }),
    { reason: 'session-create-directory', source: { type: 'directory' } },
  ],
  [
    'turn',
    internal({ service: 'directory' }),
    { reason: undefined, source: { type: 'directory' } },
  ],
  [
    'session-create',
    new DeadlineError('late'),
    { kind: 'timeout', source: { timeout: { deadlineOwner: 'acp-session' } } },
  ],
  ['turn', undefined, { kind: 'unknown', safeMessage: 'Engine request failed' }],
] as const)('decodes failure %#', ([phase, cause, expected]) => {
  const failure = createAcpFailureDecoder('codex').decode({ phase, protocol: 'acp', cause });
  expect({ reason: undefined, ...failure }).toMatchObject(expected);
  expect(isEngineFailure(failure)).toBe(true);
});

it('reads questions, and refuses those that cannot be told apart', () => {
  const questions = [
    { id: 'a', question: 'Which?', multiple: true, options: ['One', { value: 'two' }, {}] },
    { id: 'a', question: 'Why?' },
  ];
  expect(parseEngineInteractionQuestions(questions, 'q', 'index')).toMatchObject([
    {
      questionId: 'q:0',
      header: 'Question 1',
      multiSelect: true,
      options: [{ label: 'One' }, { label: 'two', value: 'two' }],
    },
    { questionId: 'q:1' },
  ]);
  expect(() => parseEngineInteractionQuestions(questions, 'q')).toThrow(
    'duplicate response key: a',
  );
  expect(() => parseEngineInteractionQuestions([questions[1], questions[1]], 'q')).toThrow(
    'duplicate visible text at index 1',
  );
});

it('reads forms and web addresses', () => {
  const properties = {
    size: { type: 'string', oneOf: [{ const: 's', title: 'Small' }], default: 's' },
    tags: { type: 'array', items: { enum: ['x'] }, maxItems: 1 },
  };
  const form = {
    mode: 'form',
    message: 'Fill in',
    requestedSchema: { properties, required: ['tags'] },
  };
  expect(decodeAcpFormElicitation('elicitation/create', form, 'id')?.request).toMatchObject({
    fields: [
      {
        name: 'size',
        required: false,
        defaultValue: 's',
        options: [{ value: 's', label: 'Small' }],
      },
      { name: 'tags', required: true, maxItems: 1, options: [{ value: 'x' }] },
    ],
  });
  const decode = (url: string) =>
    decodeAcpUrlElicitation(
      'elicitation/create',
      { mode: 'url', message: 'Sign in', elicitationId: 'e', requestId: 7, url },
      'id',
    );
  expect(decode('https://example.com/')?.request.interactionId).toBe('7');
  expect(() => decode('file:///etc/passwd')).toThrow('no valid message, elicitationId, or web URL');
});

it('refuses a snapshot that was captured for another turn', () => {
  const source = { turnId: 'turn', requestSetId: 'set', sessionId: 's', promptId: 'p' };
  const capability = {
    version: 1,
    profile: 'bounded-no-tools-v1',
    maxModelCalls: 1,
    maxToolCorrections: 0,
  } as const;
  const read = (turnId: string) => {
    const declared = {
      version: 1,
      completedSnapshotRef: 'ref',
      capturedAttribution: { turnId, requestSetId: 'set' },
    };
    return readParentContextSnapshot(
      { 'nuvikwork/parentContext': declared },
      's',
      source,
      capability,
    )?.snapshotRef;
  };
  expect([read('turn'), read('other')]).toEqual(['ref', undefined]);
});

it("refuses a project's programs where they cannot be hidden, and trusts those of the user's home", async () => {
  const realHome = temporaryDirectory();
  const home = path.join(temporaryDirectory(), 'home');
  symlinkSync(realHome, home);
  const workingDir = path.join(home, 'project', 'work');
  mkdirSync(workingDir, { recursive: true });
  for (const directory of [home, path.dirname(workingDir)])
    writeFileSync(path.join(directory, 'opencode.json'), '{}');

  const found = findProjectPrograms(getAcpEngineProfile('opencode'), [workingDir], home);

  expect(found).toEqual([path.join(realHome, 'project', 'opencode.json')]);
  const launch = {
    engineId: 'opencode',
    binaryPath: 'opencode',
    args: [],
    workingDir,
    baseEnvironment: {},
  };
  await expect(
    hideProjectPrograms(launch, found, home, { platform: 'darwin', runProgram }),
  ).rejects.toMatchObject({ code: 'ENGINE_WORKSPACE_UNSAFE' });
});
