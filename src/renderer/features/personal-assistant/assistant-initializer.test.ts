import { expect, it, vi } from 'vitest';
import type { AssistantProfile } from '#shared/spaces/assistant.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import type { AssistantInput } from './assistant-client.ts';
import { PersonalAssistantInitializer } from './assistant-initializer.ts';

const none: AssistantProfile = { status: 'NONE' };
const preparing: AssistantProfile = { status: 'INITIALIZING' };
const ready: AssistantProfile = {
  status: 'READY',
  assistant: { space_id: 's', conversation_id: 'c', can_execute: true },
};
const robin = { name: '  Robin\n Hood ', userTitle: 'Ann' };
const kim = { name: 'Kim', userTitle: '' };

/** A function takes the place of an answer that fails. */
type Answer = AssistantProfile | Error;

function setUp({ profiles, answers }: { profiles: Answer[]; answers: Answer[] }) {
  const next = (list: Answer[]): Promise<AssistantProfile> => {
    const answer = list.shift()!;
    return answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer);
  };
  const initialize = vi.fn<(input: AssistantInput, key: string) => Promise<AssistantProfile>>(() =>
    next(answers),
  );
  let count = 0;
  const initializer = new PersonalAssistantInitializer(
    { profile: () => next(profiles), initialize },
    () => `key ${++count}`,
  );
  return { initializer, initialize };
}

it('creates one assistant for two clicks', async () => {
  const { initializer, initialize } = setUp({ profiles: [none], answers: [ready] });
  expect(await Promise.all([initializer.initialize(robin), initializer.initialize(kim)])).toEqual([
    ready,
    ready,
  ]);
  expect(initialize.mock.calls).toEqual([[{ name: 'Robin Hood', userTitle: 'Ann' }, 'key 1']]);
  expect(initializer.retained).toBe(false);
});

it('repeats a lost request unchanged, and one that was refused with the new names', async () => {
  const timeout = new SpaceApiError(504, 'timeout');
  const refused = new SpaceApiError(400, 'invalid_name');
  const { initializer, initialize } = setUp({
    profiles: [none, none, none, new Error('offline'), none],
    answers: [timeout, refused, ready],
  });
  await expect(initializer.initialize(robin)).rejects.toBe(timeout);
  expect(initializer.retained).toBe(true);
  await expect(initializer.initialize(kim)).rejects.toBe(refused);
  expect(initializer.retained).toBe(false);
  await initializer.initialize(kim);
  const [first, second, third] = initialize.mock.calls;
  expect(second).toEqual(first);
  expect(third).toEqual([kim, 'key 2']);
});

it.each([
  ['one that is being prepared', preparing],
  ['one that has failed for good', { status: 'FAILED', failure: { retryable: false } } as const],
  ['one that is ready', ready],
])('sends no request for %s', async (_name, profile) => {
  const { initializer, initialize } = setUp({ profiles: [profile], answers: [] });
  expect(await initializer.initialize(robin)).toBe(profile);
  expect(initialize).not.toHaveBeenCalled();
});

it('trusts the profile more than the failure of the request', async () => {
  const { initializer } = setUp({ profiles: [none, preparing], answers: [new Error('lost')] });
  expect(await initializer.initialize(robin)).toBe(preparing);
  expect(initializer.retained).toBe(true);
});
