import { expect, test } from 'vitest';
import { AppProfileFacade } from './app-profile.ts';
import { createExtensionPoint } from './extension-point.ts';
import { profileDefinition } from './profile-definition.ts';

const options = {
  key: 'memory.promptStrategy',
  configPath: 'memory.policy.promptStrategy',
  strategies: { baseline: 'short', long: 'long' },
  defaultId: 'baseline',
};

test('the profile chooses at each use, and an id from a newer profile means the default', () => {
  const profile = new AppProfileFacade();
  const point = createExtensionPoint(options, profile);
  expect(point.resolve()).toBe('short');
  profile.bootstrap(profileDefinition);
  profile.applyRemoteOverride({ memory: { policy: { promptStrategy: 'long' } } });
  expect(point.resolve()).toBe('long');
  profile.applyRemoteOverride({ memory: { policy: { promptStrategy: 'toString' } } });
  expect(point.resolve()).toBe('short');
  expect(point.validateConfigValue('toString')).toEqual({ ok: false });
});

test.each([
  [{ key: '' }, 'Extension point key must not be empty'],
  [{ configPath: '' }, 'Extension point "memory.promptStrategy" configPath must not be empty'],
  [{ strategies: {} }, 'Extension point "memory.promptStrategy" strategies must not be empty'],
  [
    { defaultId: 'x' },
    'Extension point "memory.promptStrategy" defaultId "x" is not a registered strategy',
  ],
])('refuses %j', (fault, message) => {
  expect(() => createExtensionPoint({ ...options, ...fault }, new AppProfileFacade())).toThrow(
    message,
  );
});
