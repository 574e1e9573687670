import { provideVoiceInput } from '#main/lib/app-connectors/self-control/settings/voice-input.ts';
import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { voiceInputFlag } from '#shared/voice/flag.ts';
import { getVoiceInputSettings, onVoiceInputSettingsChanged } from './input-settings.ts';
import { initVoiceInputIpc } from './session/recording-toggle.ts';
import { registerAsrSdkDevIpc } from './sync/asr-sdk-handlers.ts';
import { getAllVoiceSettings, updateAllVoiceSettings } from './voice-settings.ts';

/** Prepares voice input until disposed. Neither the microphone nor the speech server is used before the user speaks. */
export function startVoiceInput(): Dispose {
  provideVoiceInput({
    getVoiceInputSnapshot: () => getAllVoiceSettings(),
    updateVoiceInputSetting: async (field, value) => updateAllVoiceSettings({ [field]: value }),
  });
  const disposals = [
    initVoiceInputIpc(),
    registerAsrSdkDevIpc(),
    exposeFeatureFlag(voiceInputFlag, {
      get: () => getVoiceInputSettings().enabled,
      onChange: onVoiceInputSettingsChanged,
    }),
  ];
  return () => disposeAll(disposals);
}
