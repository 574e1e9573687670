import { defineGate, type Gate } from '#main/lib/config/gates/gate.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';

const SECURITY_CENTER_FEATURE_KEYS: Record<string, { key: string; defaultValue: boolean }> = {
  darwin: { key: 'security-center.macos.enabled', defaultValue: true },
  win32: { key: 'security-center.windows.enabled', defaultValue: true },
  linux: { key: 'security-center.linux.enabled', defaultValue: true },
  openharmony: { key: 'security-center.harmony.enabled', defaultValue: false },
};

const gates = new Map<string, Gate<boolean>>();

/** Registers one gate per platform. Until then the security centre is off. */
export function registerSecurityCenterFeatures(): void {
  for (const [platform, gate] of Object.entries(SECURITY_CENTER_FEATURE_KEYS)) {
    if (!gates.has(platform))
      gates.set(platform, defineGate({ ...gate, remoteOnly: true, rule: exactlyTrue }));
  }
}

export function isSecurityCenterEnabled(platform: string = process.platform): boolean {
  return gates.get(platform)?.get() ?? false;
}
