import { expect, it, vi } from 'vitest';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createTestEngines } from '#main/lib/agent-engines/test/engines.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { SuggestionView } from '#shared/chat-session/prompt-suggestions.ts';
import { silentLogger } from '#shared/logger.ts';
import { createTestChat } from '../test/test-chat.ts';
import { createSuggestionScope } from './suggestion-generator.ts';
import { PromptSuggestionRepository } from './suggestion-repository.ts';
import { PromptSuggestionService } from './suggestion-service.ts';
import { parsePromptSuggestions } from './suggestion-text.ts';

const scope = { chatId: 'chat', subChatId: 'sub-chat' };

function createWorld() {
  const world = {
    continuityKey: 'first-sign-in' as string | null,
    canRestore: true,
    identityChanges: new Emitter(),
    switchedOff: new Emitter(),
    open: () =>
      new PromptSuggestionService({
        getIdentityScope: getChatIdentityScope,
        getNotificationIdentityScope: getChatIdentityScope,
        getContinuityKey: (): string | null => world.continuityKey,
        onIdentityChanged: (listener): (() => void) => world.identityChanges.on(listener),
        isEnabled: () => true,
        onDisabled: (listener): (() => void) => world.switchedOff.on(listener),
        canRestore: (): boolean => world.canRestore,
        log: silentLogger,
      }),
  };
  return world;
}

function start(service: PromptSuggestionService, turn: string) {
  const parents = { parentProductSessionId: 'session', parentBillingTurnId: 'billing' };
  return service.start({ ...scope, ...parents, canonicalSourceTurnId: turn, sourceInputId: 'in' });
}

function suggest(service: PromptSuggestionService, turn: string) {
  const token = start(service, turn)!;
  service.save(token, `After ${turn}`);
  expect(service.markCompleted(token)).toBe(true);
  return token;
}

const shown = (service: PromptSuggestionService) => service.getState(scope).suggestion?.text;

async function asUser(work: (world: ReturnType<typeof createWorld>) => void): Promise<void> {
  (await createTestEngines()).asUser(() => work(createWorld()));
}

it('drops a job that the input has overtaken, and ignores an outdated report of typing', () =>
  asUser(({ open }) => {
    const service = open();
    const overtaken = start(service, 'one')!;
    const seen = service.getState(scope);
    service.invalidateInputIfCurrent(seen);
    expect([service.save(overtaken, 'Late'), service.markCompleted(overtaken)]).toEqual([
      false,
      false,
    ]);

    suggest(service, 'two');
    expect(service.invalidateInputIfCurrent(seen).suggestion?.text).toBe('After two');
    service.invalidateInputIfCurrent(service.getState(scope));
    expect([shown(service), shown(open()), start(service, 'two')]).toEqual([
      undefined,
      undefined,
      undefined,
    ]);
  }));

it('restores a suggestion after a restart, once the same sign-in is confirmed', () =>
  asUser((world) => {
    suggest(world.open(), 'one');
    world.continuityKey = 'another-sign-in';
    expect(shown(world.open())).toBeUndefined();

    world.continuityKey = null;
    const service = world.open();
    const views: SuggestionView[] = [];
    service.subscribe(scope, (view) => views.push(view));
    expect(service.getState(scope)).toMatchObject({ suggestion: null, displayPaused: true });
    world.continuityKey = 'first-sign-in';
    world.identityChanges.emit();
    expect(views.at(-1)?.suggestion?.text).toBe('After one');

    world.canRestore = false;
    expect(service.getState(scope)).toMatchObject({ suggestion: null, displayPaused: true });
  }));

it.each(['identityChanges', 'switchedOff'] as const)(
  'revokes the stored suggestion on %s',
  (event) =>
    asUser((world) => {
      const service = world.open();
      suggest(service, 'one');
      if (event === 'identityChanges') world.continuityKey = 'another-sign-in';
      world[event].emit();
      world.continuityKey = 'first-sign-in';
      expect([shown(service), shown(world.open())]).toEqual([undefined, undefined]);
    }),
);

it('retires and lists suggestions, but not those of another task', () =>
  asUser((world) => {
    const service = world.open();
    suggest(service, 'one');
    service.invalidateInput(scope);
    const token = suggest(service, 'two');
    const repository = new PromptSuggestionRepository();
    const identity = getChatIdentityScope()!;
    const owner = { identityKey: identity.identityKey, scope: identity, continuityKey: null };

    const newest = repository.listForEvaluation(scope, owner, 0);
    expect(newest.map(({ text }) => text)).toEqual(['After two']);
    const retire = () => repository.retire(token, owner, newest[0]!.suggestionId, 2, 'accepted');
    expect([retire(), retire(), shown(service)]).toEqual([true, false, undefined]);
    expect(() => repository.listForEvaluation({ ...scope, chatId: 'other' }, owner)).toThrow(
      'PROMPT_SUGGESTION_SCOPE_MISMATCH',
    );
  }));

it('cancels the model request when the user types', async () => {
  const chat = await createTestChat();
  const service = createWorld().open();
  const requests: { signal?: AbortSignal; prompt?: string }[] = [];
  chat.extensions.scopes.register(
    createSuggestionScope({
      service,
      models: { query: (request) => new Promise(() => requests.push(request)) },
      isEnabled: () => true,
      onDisabled: () => () => {},
      signal: new AbortController().signal,
      log: silentLogger,
    }),
  );
  await chat.submit('Hello there');
  await vi.waitFor(() => expect(requests[0]?.prompt).toContain('Hello there'), { timeout: 10_000 });
  expect(requests[0]?.signal?.aborted).toBe(false);
  chat.asUser(() => service.invalidateInputIfCurrent(service.getState(scope)));
  expect(requests[0]?.signal?.aborted).toBe(true);
});

it('shows a suggestion that came in a code block, and none beside a plan', async () => {
  const chat = await createTestChat();
  const service = createWorld().open();
  const text = '```json\n{"suggestion":"Make a chart"}\n```';
  const query = vi.fn<() => Promise<{ text: string }>>(async () => ({ text }));
  chat.extensions.scopes.register(
    createSuggestionScope({
      service,
      models: { query },
      isEnabled: () => true,
      onDisabled: () => () => {},
      signal: new AbortController().signal,
      log: silentLogger,
    }),
  );
  await chat.submit('Plan the report', { mode: 'plan' });
  await chat.idle();
  await chat.submit('Write the report', { mode: 'agent' });
  await vi.waitFor(() => expect(chat.asUser(() => shown(service))).toBe('Make a chart'), {
    timeout: 10_000,
  });
  expect(query).toHaveBeenCalledOnce();
});

it.each([
  ['1. “Add a chart”\n- Add a chart\n• B\nC\nD', ['Add a chart', 'B', 'C']],
  ['Done\n(silence)\nNote: x\n**Bold**\n## H\n| a |\n> q\nNext:\n标题 ：x\nNo suggestion.', []],
  [`${'a'.repeat(99)}\n${'b'.repeat(100)}`, ['a'.repeat(99)]],
  [
    '把标题改成“春天”\n“春天”改成“夏天”\n2.0版也更新',
    ['把标题改成“春天”', '“春天”改成“夏天”', '2.0版也更新'],
  ],
])('parses the suggestions in %j', (text, expected) => {
  expect(parsePromptSuggestions(text)).toEqual(expected);
});
