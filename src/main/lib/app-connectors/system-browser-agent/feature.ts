import { Gate } from '#main/lib/config/gates/gate.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';

const HARMONY_WEB_AGENT_FEATURE_KEY = 'harmony-web-agent.enabled';

/** Whether the service lets the system browser's agent take the place of the browser extension. */
export const harmonyWebAgentGate = new Gate({
  key: HARMONY_WEB_AGENT_FEATURE_KEY,
  defaultValue: false,
  rule: exactlyTrue,
  changeMessage: 'Harmony WebAgent feature gate updated',
});

export const registerHarmonyWebAgentFeature = harmonyWebAgentGate.register;
