import { expect, test } from 'vitest';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { modelApiFormatSchema } from '#shared/model-api/model-api-format.ts';
import { AuxiliaryWork } from '../auxiliary/auxiliary-work.ts';
import {
  getHostDirectAuxiliaryErrorDiagnostics,
  validateOutput,
} from '../auxiliary/host-direct.ts';
import { evaluateToolBudget } from '../auxiliary/tool-budget.ts';
import { createTestEngines, type TestEngines } from '../test/engines.ts';
import { addOwnModel } from '../test/own-model.ts';
import { messageFormatStrategies } from './message-formats.ts';
import type { AuxiliaryQuery } from './utility-query.ts';

const calls = [
  { name: 'double', input: { n: 21 } },
  { name: 'erase', input: {} },
];
const outcome = {
  assistantText: 'It is 42.',
  toolCalls: [
    { name: 'double', resultText: '42', isError: false },
    { name: 'erase', resultText: 'Tool is not allowed: erase', isError: true },
  ],
};

function ask({ asUser, utilityModels }: TestEngines, query: Partial<AuxiliaryQuery> = {}) {
  const inputSchema = { type: 'object' };
  return asUser(() =>
    utilityModels.query({
      purpose: 'review',
      level: 'lite',
      systemPrompt: 'Calculate.',
      prompt: 'Double 21',
      maxTokens: 100,
      timeoutMs: 20_000,
      owner: { scope: captureLocalIdentityScope(), sessionId: 'session' },
      tools: [
        {
          name: 'double',
          description: 'Doubles n',
          inputSchema,
          execute: ({ n }) => Number(n) * 2,
        },
      ],
      ...query,
    }),
  );
}

test.each(['anthropic', 'openai_responses'] as const)(
  'runs tool rounds at the gateway in %s',
  async (apiProtocol) => {
    const engines = await createTestEngines();
    const { backend } = engines.account;
    engines.network.fetch = async (input, init) => {
      const response = await backend.fetch(input, init);
      if (!new Request(input).url.includes('chat-modes')) return response;
      const route = {
        purpose: 'review',
        level: 'lite',
        modelKey: 'standard',
        modelId: 'm',
        apiProtocol,
      };
      return Response.json({ ...((await response.json()) as object), utilityRoutes: [route] });
    };
    backend.models.arrange([
      { toolCalls: calls },
      { match: 'Tool is not allowed', text: 'It is 42.' },
    ]);
    expect(await ask(engines)).toMatchObject({ ...outcome, route: { apiProtocol } });

    backend.models.arrange([{ toolCalls: calls }]);
    expect(await ask(engines, { maxRounds: 1 })).toMatchObject({
      toolCalls: [],
      hasPendingToolCalls: true,
    });
  },
);

test.each(modelApiFormatSchema.options)(
  'runs tool rounds on an own-key model in %s',
  async (format) => {
    const engines = await createTestEngines();
    const script = [{ thinking: 'Easy.', calls }, { text: 'It is 42.' }];
    const { server, modelKey } = await addOwnModel(engines, format, script, {
      wantsReasoningBack: true,
    });
    expect(await ask(engines, { modelKey })).toMatchObject(outcome);
    expect(server.received.map(({ rejection }) => rejection)).toEqual([undefined, undefined]);
  },
);

test('writes and reads Chat Completions', () => {
  const { openai } = messageFormatStrategies;
  const call = { id: 'c', type: 'function', function: { name: 'double', arguments: '{"n":1}' } };
  const { toolCalls, truncated } = openai.parseResponse({
    choices: [{ message: { content: null, tool_calls: [call] }, finish_reason: 'length' }],
  });
  const turn = {
    assistantText: '',
    toolCalls,
    toolResults: [{ toolCallId: 'c', text: '2', isError: false }],
  };
  const { messages } = openai.buildRequest(
    { systemPrompt: 's', userPrompt: 'u', turns: [turn] },
    { maxTokens: 9 },
  );
  expect(truncated).toBe(true);
  expect(messages).toEqual([
    { role: 'system', content: 's' },
    { role: 'user', content: 'u' },
    { role: 'assistant', content: null, tool_calls: [call] },
    { role: 'tool', tool_call_id: 'c', content: '2' },
  ]);
});

test('assesses a tool budget, and gives no text when the model fails', async () => {
  const { account, asUser, utilityModels } = await createTestEngines();
  const evaluate = () =>
    asUser(() => evaluateToolBudget(50, 50, ['Read'], 'en', undefined, utilityModels));
  account.backend.models.arrange([
    { match: 'strictly use English', text: ' A loop. ' },
    { error: { status: 500 } },
  ]);
  expect([await evaluate(), await evaluate()]).toEqual(['A loop.', '']);
});

test('auxiliary work ends with a shutdown or a sign-out, and is refused after a failed shutdown', async () => {
  const { account } = await createTestEngines();
  const work = new AuxiliaryWork();
  const aborted = work.run(async () => 'ran').catch((error: Error) => error.name);
  await work.shutdown();
  expect(await aborted).toBe('AbortError');

  await new Promise<void>((started) => void work.run(() => new Promise(() => started())));
  await expect(work.shutdown(1)).rejects.toThrow('Stopping auxiliary work');
  await expect(work.run(async () => 'ran')).rejects.toThrow('Stopping auxiliary work');
  await expect(new AuxiliaryWork().run(() => account.manager.logout())).rejects.toThrow(
    'IDENTITY_SCOPE_STALE',
  );
});

test.each([
  ['x'.repeat(20) + ' ', 'text', 'exceeds 20 characters'],
  ['  ', 'text', 'is empty'],
  ['{hotwords}', 'voice-learning-json', 'not strict JSON'],
  ['[]', 'voice-learning-json', 'must be a JSON object'],
  ['{"hotwords":"a"}', 'voice-learning-json', 'hotwords must be an array'],
  ['a\0', 'single-suggestion-json', 'invalid character'],
] as const)('rejects the output %j as %s', (text, format, message) => {
  expect(() => validateOutput(text, format, 20)).toThrow(message);
});

test('logs only the safe fields of an error', () => {
  const error = Object.assign(new Error('private'), {
    name: 'Two words',
    code: 'E_1',
    status: 1000,
  });
  expect(getHostDirectAuxiliaryErrorDiagnostics(error)).toEqual({
    errorName: 'Error',
    errorCode: 'E_1',
  });
});
