import {
  type CapabilityContext,
  type CapabilityResult,
  succeed,
  unsupportedAction,
} from '#main/lib/capabilities/capability.ts';
import { isRecord } from '#shared/json.ts';
import { convertToolInput } from '#shared/mcp/tool-input.ts';
import { getManifestEntry } from '#shared/settings-tab-manifest.ts';
import { buildDescriptorFromManifest } from '../manifest-descriptor.ts';
import { toSettingsTab } from './settings-capabilities.ts';

/** The part of voice input that agents can control. */
export interface VoiceInputControls {
  getVoiceInputSnapshot: () => unknown;
  /** Rejects if the value is invalid or the setting does not apply to the device. */
  updateVoiceInputSetting: (field: string, value: unknown) => Promise<void>;
}

const updateParams: Readonly<Record<string, string>> = {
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
  registry: CapabilityContext,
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
      describeChange: ({ action, params }) =>
        action === 'update' ? { subject: describeUpdate(params, controls) } : {},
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

/** Says what the setting is now and what it would be. Throws if the agent has not named one setting. */
function describeUpdate(params: unknown, controls: VoiceInputControls): string {
  const { field, before, after } = readUpdate(params, controls);
  return `${field}: ${JSON.stringify(before)} → ${JSON.stringify(after)}`;
}

function readUpdate(params: unknown, controls: VoiceInputControls) {
  const [change, ...others] = Object.entries(isRecord(params) ? params : {});
  if (!change || others.length > 0) throw new Error(`Invalid params. ${updateContract}`);
  const [field, given] = change;
  if (!Object.hasOwn(updateParams, field)) {
    const fields = Object.keys(updateParams).join(', ');
    throw new Error(`Invalid field: "${field}". Valid fields: ${fields}`);
  }
  const type = updateParams[field]!.startsWith('boolean') ? 'boolean' : 'string';
  const after = convertToolInput({ type }, given);
  const settings = controls.getVoiceInputSnapshot();
  return { field, before: isRecord(settings) ? settings[field] : undefined, after };
}

async function updateVoiceInput(
  params: unknown,
  controls: VoiceInputControls,
): Promise<CapabilityResult> {
  const change = readUpdate(params, controls);
  await controls.updateVoiceInputSetting(change.field, change.after);
  return succeed(undefined, { changedFields: [change] });
}
