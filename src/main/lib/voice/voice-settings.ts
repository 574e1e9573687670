import { CodedError } from '#shared/errors.ts';
import { type VoiceSettings, voiceInputSettingsSchema } from '#shared/voice/input-settings.ts';
import { voiceWordSettingsSchema } from '#shared/voice/voice-words.ts';
import { getVoiceInputSettings, updateVoiceInputSettings } from './input-settings.ts';
import { canAutoSendAfterInsert } from './native/hardware-triggers.ts';
import { getVoiceWordSettings, updateVoiceWordSettings } from './words/word-settings.ts';

export function getAllVoiceSettings(): VoiceSettings {
  return { ...getVoiceInputSettings(), ...getVoiceWordSettings() };
}

/** Throws if a value is invalid or a setting does not apply to the connected microphone. */
export function updateAllVoiceSettings(
  change: Partial<Record<keyof VoiceSettings, unknown>>,
): void {
  if (change.autoSendAfterInsertEnabled && !canAutoSendAfterInsert()) {
    throw new CodedError('NOT_SUPPORTED', {
      message: 'autoSendAfterInsertEnabled needs a ZUZ Mic Mini2 Dovri kit, and none is connected',
    });
  }
  const input = voiceInputSettingsSchema.partial().parse(change);
  const words = voiceWordSettingsSchema.partial().parse(change);
  if (Object.keys(input).length > 0) updateVoiceInputSettings(input);
  if (Object.keys(words).length > 0) updateVoiceWordSettings(words);
}
