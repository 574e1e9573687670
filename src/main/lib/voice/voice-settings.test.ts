import { expect, it, onTestFinished } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { getAllVoiceSettings, updateAllVoiceSettings } from './voice-settings.ts';

it('changes only the given settings, and refuses what is invalid or has no microphone for it', () => {
  openTestDatabase();
  onTestFinished(installTestIdentity());
  runWithChatIdentityScope(testIdentityScope(), () => {
    const initial = getAllVoiceSettings();
    updateAllVoiceSettings({ historyRetention: 'last', audioDeviceId: 'headset' });
    updateAllVoiceSettings({ enabled: false });
    const changed = {
      ...initial,
      historyRetention: 'last',
      audioDeviceId: 'headset',
      enabled: false,
    };
    expect(getAllVoiceSettings()).toEqual(changed);
    for (const [change, reason] of [
      [{ historyRetention: 'all' }, 'historyRetention'],
      [{ language: 'english' }, 'language'],
      [{ autoSendAfterInsertEnabled: true }, 'none is connected'],
    ] as const) {
      expect(() => updateAllVoiceSettings(change)).toThrow(reason);
    }
    expect(getAllVoiceSettings()).toEqual(changed);
  });
});
