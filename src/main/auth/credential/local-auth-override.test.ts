import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { applyLocalAuthOverride } from './local-auth-override.ts';

it('takes the addresses of the organisation from the file of this device', () => {
  const file = path.join(temporaryDirectory(), 'env-local.json');
  const { runtime } = profileDefinition;
  for (const content of [undefined, 'nonsense', '[]', '{"premiumApiBaseUrl":" "}']) {
    if (content !== undefined) writeFileSync(file, content);
    expect(applyLocalAuthOverride(profileDefinition, file).runtime).toBe(runtime);
  }
  writeFileSync(file, '{"premiumApiBaseUrl":" https://own.example "}');
  const profile = new AppProfileFacade();
  profile.bootstrap(applyLocalAuthOverride(profileDefinition, file));
  expect(profile.effective?.auth?.sources?.premiumApiBaseUrl).toBe('https://own.example');
  expect(profile.effective?.auth?.sources?.premiumAccountBaseUrl).toBeTruthy();
});
