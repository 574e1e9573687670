import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, onSettingChanged, updateSetting } from '#main/lib/data/settings/settings.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { type VoiceInputSettings, voiceInputSettingsSchema } from '#shared/voice/input-settings.ts';

const inputSetting = defineSetting({
  key: 'voiceInput',
  schema: voiceInputSettingsSchema,
  default: {
    enabled: true,
    audioDeviceId: null,
    language: null,
    voiceprintEnabled: false,
    autoSendAfterInsertEnabled: false,
  },
  scope: 'device',
});

export function getVoiceInputSettings(): VoiceInputSettings {
  return getSetting(inputSetting);
}

export function updateVoiceInputSettings(change: Partial<VoiceInputSettings>): void {
  updateSetting(inputSetting, (current) => ({ ...current, ...change }));
}

export function onVoiceInputSettingsChanged(listener: () => void): Dispose {
  return onSettingChanged((key) => {
    if (key === inputSetting.key) listener();
  });
}
