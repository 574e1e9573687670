import { expect, it, vi } from 'vitest';
import type { AssistantProfile } from '#shared/spaces/assistant.ts';
import type { AssistantInput } from './assistant-client.ts';
import { PersonalAssistantInitializer } from './assistant-initializer.ts';
import { AssistantOnboarding } from './onboarding.ts';

const ready: AssistantProfile = {
  status: 'READY',
  assistant: { space_id: 's', conversation_id: 'c', can_execute: true },
};

function setUp(service: {
  profile: () => Promise<AssistantProfile>;
  initialize?: (input: AssistantInput) => Promise<AssistantProfile>;
}) {
  const events: string[] = [];
  let input: AssistantInput = { name: '', userTitle: '' };
  let isCurrent = true;
  const initialize = vi.fn<(given: AssistantInput) => Promise<AssistantProfile>>(
    service.initialize ?? (() => Promise.resolve(ready)),
  );
  const onProfile = vi.fn<(profile: AssistantProfile) => void>();
  const onboarding = new AssistantOnboarding({
    initializer: new PersonalAssistantInitializer({ profile: service.profile, initialize }),
    readProfile: service.profile,
    onProfile,
    form: { read: () => input, write: (next) => (input = next ?? { name: '', userTitle: '' }) },
    track: (_event, { action, result, status }) =>
      events.push([action, result, status].filter(Boolean).join(' ')),
    isCurrent: () => isCurrent,
  });
  return {
    onboarding,
    initialize,
    onProfile,
    events,
    readForm: () => input,
    fillIn: (next: AssistantInput) => void (input = next),
    leave: () => void (isCurrent = false),
  };
}

it('creates the assistant and forgets the form', async () => {
  const { onboarding, initialize, onProfile, events, fillIn, readForm } = setUp({
    profile: () => Promise.resolve({ status: 'NONE' }),
  });
  fillIn({ name: 'Robin', userTitle: 'Ann' });
  await Promise.all([onboarding.initializeAssistant(), onboarding.initializeAssistant()]);
  expect(initialize).toHaveBeenCalledOnce();
  expect(onProfile).toHaveBeenCalledWith(ready);
  expect(events).toEqual(['initialize', 'initialize ready READY']);
  expect(readForm().name).toBe('');
});

it('offers the names again after a failure that can pass', async () => {
  const creation_profile = { name: 'Robin', user_title: '' };
  const { onboarding, initialize, readForm, fillIn } = setUp({
    profile: () =>
      Promise.resolve({ status: 'FAILED', failure: { retryable: true }, creation_profile }),
  });
  await onboarding.continueAssistantOnboarding();
  expect(initialize).not.toHaveBeenCalled();
  expect(readForm()).toEqual({ name: 'Robin', userTitle: '' });
  expect(onboarding.getState()).toMatchObject({ hasRetryForm: true, step: 'assistant-name' });
  fillIn({ name: 'Kim', userTitle: '' });
  await onboarding.continueAssistantOnboarding();
  expect(initialize.mock.lastCall?.[0]).toEqual({ name: 'Kim', userTitle: '' });
});

it('shows a failure, and drops what arrives after a switch of the account', async () => {
  const lost = new Error('lost');
  const failing = setUp({
    profile: () => Promise.resolve({ status: 'NONE' }),
    initialize: () => Promise.reject(lost),
  });
  failing.fillIn({ name: 'Robin', userTitle: '' });
  await failing.onboarding.initializeAssistant();
  expect(failing.onboarding.getState()).toMatchObject({ error: lost, isBusy: false });
  expect(failing.events.at(-1)).toBe('initialize failed');

  const left = setUp({ profile: () => Promise.resolve({ status: 'NONE' }) });
  left.fillIn({ name: 'Robin', userTitle: '' });
  const running = left.onboarding.initializeAssistant();
  left.leave();
  await running;
  expect(left.onProfile).not.toHaveBeenCalled();
});
