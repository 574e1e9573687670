import { defineGate } from '#main/lib/config/gates/gate.ts';
import { parseEnabled, parseIfText } from '#main/lib/config/gates/value-rules.ts';

const VZX_NEW_HOOK_FEATURE_KEY = 'sandbox.new-hook.enabled';

/** Rolls out the new hook of the Windows runner. */
export const vzxNewHookGate = defineGate({
  key: VZX_NEW_HOOK_FEATURE_KEY,
  defaultValue: false,
  rule: (value) => parseEnabled(parseIfText(value)),
  changeMessage: 'VZX new Hook rollout updated',
});
