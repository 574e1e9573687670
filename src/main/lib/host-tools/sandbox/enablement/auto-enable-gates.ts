import { defineGate, type Gate } from '#main/lib/config/gates/gate.ts';

const SANDBOX_AUTO_ENABLE_FEATURE_KEYS = {
  darwin: 'sandbox.auto-enable.macos',
  win32: 'sandbox.auto-enable.windows',
  linux: 'sandbox.auto-enable.linux',
};

/** Registers, for each platform, the gate that switches the sandbox on for users who have not chosen. */
export function registerSandboxAutoEnableFeatures(): Map<string, Gate<boolean>> {
  return new Map(
    Object.entries(SANDBOX_AUTO_ENABLE_FEATURE_KEYS).map(([platform, key]) => [
      platform,
      defineGate({ key, defaultValue: false, remoteOnly: true, rule: (value) => value === true }),
    ]),
  );
}
