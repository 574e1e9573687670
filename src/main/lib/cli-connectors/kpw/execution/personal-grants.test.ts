import { expect, it } from 'vitest';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { openTestDatabase } from '#test/database.ts';
import { createTestConversation } from '#test/conversation.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { askForGrant, buildPatRcOptions, parsePatStderr } from './personal-grants.ts';

const approvals = { answeredBy: 'window' } as const;
const request = { scope: 'doc:delete', riskTier: 'high' as const, grantOptions: ['session'] };

it.each([
  ['desktop', 'Allow for this session', 'session'],
  ['desktop', 'Don’t allow', undefined],
  ['desktop', 'whatever you like', undefined],
  // The permission concerns the user's account, so an agent cannot give it to another one.
  ['agent', 'Allow for this session', undefined],
])('asks the user for a permission: %s, %s', async (decisionSurface, answer, expected) => {
  openTestDatabase();
  await runWithTestIdentity(async () => {
    const { subChatId } = createTestConversation();
    const { signal } = new AbortController();
    const command = `kpw doc delete${answer === 'whatever you like' ? ' --token abc' : ' 7'}`;
    const grant = askForGrant(request, command, { subChatId, approvals, signal });
    const read = () => runtimeInteractionCoordinator.snapshot(subChatId);
    await eventually(read).toHaveLength(1);
    const [{ interactionKey: interactionId, questions = [] } = {}] = read();
    const shown = command.endsWith('7') ? ' Command: kpw doc delete 7' : '';
    expect(questions[0]!.question).toMatch(new RegExp(`doc:delete\\.${shown}$`));
    const response = { approved: true, updatedInput: { answers: { grant: answer } } };
    runtimeInteractionCoordinator.respond({
      interactionId: interactionId!,
      decisionSurface,
      ...response,
    });
    expect(await grant).toBe(expected);
  });
});

it('offers the permissions in a fixed order, and always the refusal', () => {
  const types = (options?: string[]) =>
    buildPatRcOptions(options).map(({ updatedInput }) => updatedInput?.grantType);
  expect(types(['permanent', 'x', 'once'])).toEqual(['once', 'permanent', undefined]);
  expect(types()).toEqual(['once', undefined]);
  expect(types([])).toEqual([undefined]);
});

const data = { requiredScopes: [{ scope: 'a' }] };

it.each([
  [JSON.stringify({ data }), 'a'],
  [`{"x": 1}\n未知授权状态: denied ${JSON.stringify({ data, code: 'PAT' })} end`, 'a'],
  [JSON.stringify({ data: { requiredScopes: [{}] } }), undefined],
  ['Error: {', undefined],
  ['', undefined],
])('finds the missing permission in %j', (stderr, scope) => {
  expect(parsePatStderr(stderr)?.scope).toBe(scope);
});

it('reads an output that consists of braces in no time', () => {
  const startedAt = performance.now();
  expect(parsePatStderr('{'.repeat(50_000))).toBeNull();
  expect(performance.now() - startedAt).toBeLessThan(10_000);
});
