import { describe, expect, test, vi } from 'vitest';
import { AppProfileFacade } from './app-profile.ts';
import { profileDefinition } from './profile-definition.ts';
import type { ProfileRuntime } from './runtime-schema.ts';

/** Returns a profile with the two packaged modes and the given settings added to both. */
function bootstrapped(settings: ProfileRuntime = {}, modeId?: string): AppProfileFacade {
  const profile = new AppProfileFacade();
  const modes = profileDefinition.runtime;
  if (!Array.isArray(modes)) throw new Error('The packaged profile has modes');
  const runtime = modes.map((mode) => ({ ...mode, runtime: { ...settings, ...mode.runtime } }));
  profile.bootstrap({ ...profileDefinition, runtime }, modeId);
  return profile;
}

const greeting = (text: string) => ({ homepage: { text: { greetingDefault: text } } });

describe('a remote override', () => {
  test('changes what it names, once, and can be reset', () => {
    const profile = bootstrapped();
    const changed = vi.fn<(generation: number) => void>();
    profile.onRuntimeChange(changed);

    profile.applyRemoteOverride({ ...greeting('Hello'), holograms: {} });
    profile.applyRemoteOverride(greeting('Hello'));
    expect(changed.mock.calls).toEqual([[1]]);
    expect(profile.homepage.greeting('en')).toBe('Hello');
    expect(profile.runtimeValueAt('holograms')).toBeUndefined();

    profile.applyRemoteOverride({ pages: { policy: { enabled: false } } });
    expect(profile.homepage.greeting('en')).toBeUndefined();
    expect(profile.pages.isEnabled()).toBe(false);

    profile.resetRuntimeOverride();
    profile.resetRuntimeOverride();
    expect(profile.runtimeGeneration).toBe(3);
    expect(profile.currentRuntime()).toBe(profile.runtimeModes[0]?.runtime);
  });

  test('is rejected as a whole if it sets a trust anchor', () => {
    const profile = bootstrapped();
    profile.applyRemoteOverride(greeting('Hello'));
    const forged = { ...greeting('Hi'), auth: { localIdentityAuthorities: [] } };
    expect(() => profile.applyRemoteOverride(forged)).toThrow('localIdentityAuthorities');
    expect(profile.homepage.greeting('en')).toBe('Hello');
  });

  test('cannot lift what the package locks', () => {
    const profile = bootstrapped({
      homepage: { text: { greetingDefault: 'Ours' }, policy: { welcomeTextLocked: true } },
      agent: { policy: { apiErrorDetailsEnabled: false } },
      nkapps: { enabled: false },
    });
    profile.applyRemoteOverride({
      homepage: {
        text: { greetingDefault: 'Theirs' },
        policy: { welcomeTextLocked: false, recommendedPromptsBatchSize: 3 },
      },
      agent: { policy: { apiErrorDetailsEnabled: true, messageSteeringEnabled: true } },
    });
    expect(profile.homepage.greeting('en')).toBe('Ours');
    expect(profile.runtimeValueAt('homepage.policy')).toEqual({
      welcomeTextLocked: true,
      recommendedPromptsBatchSize: 3,
    });
    expect(profile.policy.flag('agent.apiErrorDetailsEnabled')).toBe(false);
    expect(profile.policy.flag('agent.messageSteeringEnabled')).toBe(true);
  });

  test('may switch an allowed feature off, but not a forbidden one on', () => {
    const allowed = bootstrapped();
    expect(allowed.isNkappAllowedByProfile()).toBe(true);
    allowed.applyRemoteOverride({ nkapps: { enabled: false } });
    expect(allowed.isNkappAllowedByProfile()).toBe(false);

    const promotion = { enabled: true, campaignId: 'summer' };
    const customer = new AppProfileFacade();
    customer.bootstrap({ ...profileDefinition, distribution: undefined });
    customer.applyRemoteOverride({
      desktopPromotion: { policy: { allowed: true, production: promotion } },
    });
    expect(customer.desktopPromotion.config('production')).toEqual({ enabled: false });
  });
});

describe('the mode', () => {
  test('changes when the choice is committed, and keeps the override', () => {
    const profile = bootstrapped();
    profile.applyRemoteOverride(greeting('Hello'));
    const prepared = profile.prepareRuntimeMode('ecommerce');
    expect(profile.appModeId).toBe('standard');
    expect(profile.connectors.marketSortBy('ecommerce')).toBe('serverDefault');

    prepared?.commit();
    prepared?.commit();
    expect(profile.appModeId).toBe('ecommerce');
    expect(profile.sessionNamespace).toBe('ecommerce');
    expect(profile.homepage.greeting('en')).toBe('Hello');
    expect(profile.runtimeGeneration).toBe(2);
    expect(
      profile.prepareRuntimeMode('ecommerce', null)?.runtime.homepage?.text,
    ).not.toHaveProperty('greetingDefault');
    expect(profile.selectRuntimeMode('moon')).toBe(false);
  });

  test('follows the stored choice, and only the first bootstrap counts', () => {
    const profile = bootstrapped({}, 'ecommerce');
    profile.bootstrap(profileDefinition, 'standard');
    expect(profile.appModeId).toBe('ecommerce');
    expect(bootstrapped({}, 'moon').appModeId).toBe('standard');
  });

  test('can forbid non-local sessions, whatever is configured', () => {
    const everything = {
      sessions: { policy: { nonLocalSessionsEnabled: true } },
      personalAssistant: { policy: { enabled: true } },
    };
    const flags = (profile: AppProfileFacade) => [
      profile.policy.flag('sessions.nonLocalSessionsEnabled'),
      profile.policy.flag('personalAssistant.enabled'),
      profile.policy.flag('notifications.enabled'),
    ];
    const profile = bootstrapped();
    expect(flags(profile)).toEqual([true, true, true]);
    profile.selectRuntimeMode('ecommerce');
    profile.applyRemoteOverride(everything);
    expect(flags(profile)).toEqual([false, false, false]);
    profile.applyRemoteOverride({ notifications: { policy: { enabled: true } } });
    expect(flags(profile)).toEqual([false, false, true]);
  });
});

test('only a product that was made for a customer can hide feedback', () => {
  const isOffered = (distribution?: 'official'): boolean => {
    const profile = new AppProfileFacade();
    profile.bootstrap({ ...profileDefinition, distribution });
    profile.applyRemoteOverride({ global: { visibility: { feedback: { visible: false } } } });
    return profile.feedback.isOffered();
  };
  expect([isOffered('official'), isOffered()]).toEqual([true, false]);
});

test('a page takes over the runtime of the main process', () => {
  const main = bootstrapped({}, 'ecommerce');
  main.applyRemoteOverride(greeting('Hello'));
  const page = bootstrapped();
  page.applyRuntimeSnapshot({
    appModeId: main.appModeId,
    runtime: structuredClone(main.currentRuntime()),
  });
  expect([page.appModeId, page.homepage.greeting('en')]).toEqual(['ecommerce', 'Hello']);
});

test('lists are open until they are configured, and an empty one allows nothing', () => {
  const channel = (allowed?: string[]): unknown[] => {
    const { policy } = bootstrapped({ imChannels: { policy: { allowed } } });
    return [policy.isOpen('imChannels.allowed'), policy.allows('imChannels.allowed', 'slack')];
  };
  expect(channel()).toEqual([true, true]);
  expect(channel([])).toEqual([false, false]);
  expect(channel(['slack'])).toEqual([false, true]);
});

test('before bootstrap accessors return defaults, switches are off, and the rest throws', () => {
  const profile = new AppProfileFacade();
  expect(profile.ui.isVisible('sidebar', 'pages')).toBe(true);
  expect(profile.agent.autoReview()).toMatchObject({
    deadlineMs: 30_000,
    failurePolicy: 'allow_turn',
  });
  expect(profile.policy.flagWhenReady('agent.vzxHostShellEscalation')).toBe(false);
  expect(profile.appModeId).toBe('standard');
  expect(() => profile.policy.flag('agent.vzxHostShellEscalation')).toThrow(
    'AppProfile 未 bootstrap',
  );
  expect(() => profile.endpoints).toThrow('AppProfile.bootstrap(profileDefinition)');
});
