import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import type { Setting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import type { VoiceWordSettings } from '#shared/voice/voice-words.ts';
import { historyRetentionSetting, pruneVoiceInputHistory } from './history.ts';
import { hotwordsEnabledSetting } from './hotwords.ts';
import { memoryEnabledSetting } from './voice-memory.ts';

const settings: { [Name in keyof VoiceWordSettings]: Setting<VoiceWordSettings[Name]> } = {
  historyRetention: historyRetentionSetting,
  hotwordsEnabled: hotwordsEnabledSetting,
  memoryEnabled: memoryEnabledSetting,
  learningEnabled: defineSetting({
    key: 'voiceInputLearningEnabled',
    schema: z.boolean(),
    default: true,
    scope: 'identity',
  }),
  // Off at first, because the user waits for the model and pays for it.
  polishEnabled: defineSetting({
    key: 'voiceInputPolishEnabled',
    schema: z.boolean(),
    default: false,
    scope: 'identity',
  }),
};

export function getVoiceWordSettings(): VoiceWordSettings {
  return {
    historyRetention: getSetting(settings.historyRetention),
    hotwordsEnabled: getSetting(settings.hotwordsEnabled),
    memoryEnabled: getSetting(settings.memoryEnabled),
    learningEnabled: getSetting(settings.learningEnabled),
    polishEnabled: getSetting(settings.polishEnabled),
  };
}

/** Changes the given settings. History that may no longer be kept is deleted at once. */
export function updateVoiceWordSettings(patch: Partial<VoiceWordSettings>): VoiceWordSettings {
  for (const [name, value] of Object.entries(patch)) {
    if (value !== undefined) setSetting<unknown>(settings[name as keyof VoiceWordSettings], value);
  }
  if (patch.historyRetention) pruneVoiceInputHistory(patch.historyRetention);
  return getVoiceWordSettings();
}
