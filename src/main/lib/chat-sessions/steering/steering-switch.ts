import { getDeviceEnvironment } from '#main/lib/config/device-environment/device-environment.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

/** Setting this variable to "true" or "false" overrides the profile on this device. */
const ENV_OVERRIDE = 'NUVIKWORK_MESSAGE_STEERING';

const AGENT_MESSAGE_STEERING_FEATURE_KEY = 'agent.message-steering.enabled';

const steeringGate = defineGate({
  key: AGENT_MESSAGE_STEERING_FEATURE_KEY,
  defaultValue: false,
  rule: exactlyTrue,
  requireConfirmedInitialResponse: false,
});

/** Returns true if messages may join a running turn. Either the remote gate or the profile can allow it. */
export function isAgentMessageSteeringEnabled(): boolean {
  return (
    getEnvironmentOverride() ??
    (steeringGate.get() || AppProfile.policy.flag('agent.messageSteeringEnabled'))
  );
}

/** Tells the windows whenever the gate or the profile changes the switch, until disposed. */
export function registerAgentMessageSteeringFeature(): Dispose {
  const log = createCategoryLogger('ChatSession');
  return exposeFeatureFlag('agentMessageSteeringEnabled', {
    get: isAgentMessageSteeringEnabled,
    onChange(publish) {
      const report = (cause: string) => (): void => {
        const enabled = isAgentMessageSteeringEnabled();
        log.info(`Agent message steering ${cause} updated`, { enabled });
        publish();
      };
      const subscriptions = [
        steeringGate.onChange(report('feature gate')),
        AppProfile.onRuntimeChange(report('profile default')),
      ];
      return () => disposeAll(subscriptions);
    },
  });
}

let environmentOverride: { value: boolean | undefined } | undefined;

/** Reads the override once per process, because the device's environment file is on disk. */
function getEnvironmentOverride(): boolean | undefined {
  environmentOverride ??= { value: readEnvironmentOverride() };
  return environmentOverride.value;
}

function readEnvironmentOverride(): boolean | undefined {
  const value = process.env[ENV_OVERRIDE] ?? getDeviceEnvironment().read()[ENV_OVERRIDE];
  const wanted = value?.trim().toLowerCase();
  return wanted === 'true' || wanted === 'false' ? wanted === 'true' : undefined;
}
