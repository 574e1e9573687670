import { expect, test } from 'vitest';
import { resolveLocalIdentityReleaseMode } from './identity-phase.ts';

test('a package for an unsupported platform keeps shared data', () => {
  const modes = ['', 'openharmony', 'freebsd'].map(resolveLocalIdentityReleaseMode);
  expect(modes).toEqual(['phase7', 'phase7', 'off']);
});
