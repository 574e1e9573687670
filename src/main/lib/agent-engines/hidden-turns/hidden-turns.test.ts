import { expect, test, vi } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import { createTestEngines } from '../test/engines.ts';
import { content } from '#shared/model-api/format-mapping.ts';
import { HostDirectUtilityModelClient } from './host-direct-client.ts';
import {
  parsePromptSuggestionResult,
  PromptSuggestionOutputError,
} from './prompt-suggestion-output.ts';
import { HostPromptSuggestionTurn } from './prompt-suggestion-turn.ts';

const { signal } = new AbortController();
const suggest = (suggestion: string | null): string => JSON.stringify({ suggestion });

test('a utility answer is one complete round of text', async () => {
  const { account, asUser, utilityModels } = await createTestEngines();
  account.backend.models.arrange([{ text: 'Fine' }, { toolCalls: [{ name: 'Bash', input: {} }] }]);
  const spec = {
    purpose: 'test',
    modelLevel: 'lite',
    limits: { maxOutputTokens: 50, timeoutMs: 30_000 },
  } as const;
  const request = {
    context: { invocationId: 'a' },
    credentialSessionId: 's',
    spec,
    systemPrompt: 'Be brief',
    prompt: 'Hi',
  };
  const ask = () =>
    asUser(() => new HostDirectUtilityModelClient({ models: utilityModels }).query(request));
  expect(await ask()).toEqual({ text: 'Fine' });
  await expect(ask()).rejects.toMatchObject({ status: 502 });
});

test('images and usage follow the format', () => {
  expect(
    content(
      { type: 'image', source: { type: 'base64', mediaType: 'image/png', data: 'AA' } },
      'openai',
    ),
  ).toEqual({
    type: 'image_url',
    image_url: { url: 'data:image/png;base64,AA' },
  });
});

test('a suggestion is one short line in an exact envelope', () => {
  expect(
    [suggest(' Next '), suggest(null), suggest('😀'.repeat(500))].map(parsePromptSuggestionResult),
  ).toEqual(['Next', null, '😀'.repeat(500)]);
  const texts = ['a'.repeat(501), ' ', 'a\nb', '```', '\ud800'].map(suggest);
  for (const output of [...texts, `Sure ${suggest('a')}`, '{"suggestion":"a","suggestion":"b"}']) {
    expect(() => parsePromptSuggestionResult(output)).toThrow(PromptSuggestionOutputError);
  }
});

test('switching suggestions off cancels the one that is being generated', async () => {
  const disabled = new Emitter();
  const logDiagnostic = vi.fn<(event: string, fields: object) => void>();
  const turn = new HostPromptSuggestionTurn(
    { promptText: 'Hi', abortSignal: signal, sessionId: 's', turnId: 't' },
    { isEnabled: () => true, onDisabled: disabled.on, logDiagnostic },
  );
  const suggestion = turn.generate('host', async () => suggest('Late'));
  disabled.emit();
  turn.dispose();
  expect(await suggestion).toBeNull();
  expect(logDiagnostic).toHaveBeenCalledExactlyOnceWith(
    'generation_cancel_requested',
    expect.objectContaining({ reason: 'disabled' }),
  );
});
