import { expect, test } from 'vitest';
import { writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { silentLogger } from '#shared/logger.ts';
import { SECURITY_POLICY_MODE_DOCUMENTS } from '#shared/profile/security-policy.ts';
import { openTestDatabase } from '#test/database.ts';
import { PermissionModeService } from './permission-mode-service.ts';
import { PermissionPreference } from './permission-preference.ts';

/** As after a start of the application. */
function openService(disabled: PermissionMode[] = []): PermissionModeService {
  const log = silentLogger;
  const secrets = {
    encrypt: (text: string) => Buffer.from(`sealed ${text}`),
    decrypt: (bytes: Uint8Array) => {
      const text = Buffer.from(bytes).toString();
      if (!text.startsWith('sealed ')) throw new Error('Broken seal');
      return text.slice('sealed '.length);
    },
  };
  const documents = Object.entries(SECURITY_POLICY_MODE_DOCUMENTS).map(([mode, document]) => [
    mode,
    { ...document, enabled: !disabled.includes(mode as PermissionMode) },
  ]);
  return new PermissionModeService({
    preference: new PermissionPreference({ secrets: () => secrets, log }),
    securityPolicy: () => Object.fromEntries(documents),
    log,
  });
}

test('the choice survives a restart, and an organisation can overrule it without changing it', () => {
  openTestDatabase();
  expect(openService().getState()).toEqual({
    mode: 'request_approval',
    source: 'default',
    unavailableModes: ['restricted_access', 'auto_review'],
  });
  openService().setMode('full_access');
  expect(openService(['full_access']).getState()).toMatchObject({
    mode: 'request_approval',
    disabledModes: ['full_access'],
    fallbackFrom: 'full_access',
  });
  expect(openService().getState()).toMatchObject({ mode: 'full_access', source: 'user' });
  expect(() => openService(['full_access']).setMode('full_access')).toThrow('DISABLED');
  expect(() => openService().setMode('auto_review')).toThrow('UNAVAILABLE');
});

test('nobody gains rights by writing to the database', () => {
  openTestDatabase();
  for (const forged of ['full_access', Buffer.from('full_access').toString('base64')]) {
    writeStoredSetting('__permissionMode', forged);
    expect(openService().getState().mode).toBe('request_approval');
  }
  // Something that the application itself has sealed for another purpose.
  writeStoredSetting('__permissionMode', Buffer.from('sealed full_access').toString('base64'));
  expect(openService().getState().mode).toBe('request_approval');
});
