import {
  type CapabilityRegistrar,
  type CapabilityResult,
  fail,
  succeed,
  unsupportedAction,
} from '#main/lib/capabilities/capability.ts';
import { isRecord } from '#shared/json.ts';
import { getManifestEntry } from '#shared/settings-tab-manifest.ts';
import { buildDescriptorFromManifest } from '../manifest-descriptor.ts';
import { toSettingsTab } from './settings-capabilities.ts';

/** The part of voice input that agents can control. */
export interface VoiceInputControls {
  getVoiceInputSnapshot: () => unknown;
  /** Rejects if the value is invalid or the setting does not apply to the device. */
  updateVoiceInputSetting: (field: string, value: unknown) => Promise<void>;
}

const updateParams = {
  enabled: 'boolean',
  audioDeviceId: 'string | null, null means auto',
  voiceprintEnabled: 'boolean',
  memoryEnabled: 'boolean',
  autoSendAfterInsertEnabled: 'boolean, ZUZ Mic Mini2 Dovri kit only',
  historyRetention: 'recent | last | none',
};
const updateContract =
  'Update accepts exactly one setting field per call. Send separate update actions for multi-step changes.';

let provided: VoiceInputControls | undefined;

/** Called by the voice input when it starts, before the first call of an agent. */
export function provideVoiceInput(controls: VoiceInputControls): void {
  provided = controls;
}

/** Registers nothing in an application without voice input. */
export function registerVoiceInputCapability(
  registry: CapabilityRegistrar,
  controls = provided,
): void {
  if (!controls) return;
  registry.register(
    buildDescriptorFromManifest('voice-input', {
      owner: 'settings-voice-input',
      domain: 'settings',
      navigation: toSettingsTab('voice-input', getManifestEntry('voice-input')!.title),
      visibility: { agentVisible: true },
      docs: {
        examples: [
          { action: 'query', description: '查询语音输入设置' },
          { action: 'open', description: '打开语音输入设置页面' },
          { action: 'update', description: '开启语音输入' },
        ],
      },
      runtime: {
        handle({ action, params }) {
          if (action === 'query') return queryVoiceInput(controls);
          if (action === 'open') return succeed('Voice input settings page opened');
          return action === 'update'
            ? updateVoiceInput(params, controls)
            : unsupportedAction(action);
        },
      },
    }),
  );
}

export function queryVoiceInput(controls: VoiceInputControls): CapabilityResult {
  const voiceInput = controls.getVoiceInputSnapshot();
  return succeed(undefined, { voiceInput, updateContract, updateParams });
}

async function updateVoiceInput(
  params: unknown,
  controls: VoiceInputControls,
): Promise<CapabilityResult> {
  const [change, ...others] = Object.entries(isRecord(params) ? params : {});
  if (!change || others.length > 0) return fail(`Invalid params. ${updateContract}`);
  const [field, value] = change;
  if (!Object.hasOwn(updateParams, field)) {
    return fail(`Invalid field: "${field}". Valid fields: ${Object.keys(updateParams).join(', ')}`);
  }
  await controls.updateVoiceInputSetting(field, value);
  return succeed(undefined, { changedFields: [{ field, after: value }] });
}
