import type { AwarenessSettings } from '#shared/memory/awareness-records.ts';
import { readAwarenessSettingsSnapshot } from '../awareness-settings.ts';
import { type AwarenessSinkConfig, getAwarenessSinkConfig } from './sink-config.ts';

export interface AwarenessSinkGate {
  sourceEligible: boolean;
  awarenessEnabled: boolean;
  nudgeEnabled: boolean;
  sinkEnabled: boolean;
  memoryReviewEnabled: boolean;
  skillReviewEnabled: boolean;
}

/** Returns which reviews the user and the server's configuration allow. */
export function resolveAwarenessSinkGate(
  sourceEligible: boolean,
  settings: AwarenessSettings = readAwarenessSettingsSnapshot(),
  config: Pick<AwarenessSinkConfig, 'sinkEnabled' | 'memoryEnabled'> = getAwarenessSinkConfig(),
): AwarenessSinkGate {
  const { awarenessEnabled, nudgeEnabled, memoryEnabled, skillEvolutionEnabled } = settings;
  const sinkEnabled = sourceEligible && awarenessEnabled && nudgeEnabled && config.sinkEnabled;
  return {
    sourceEligible,
    awarenessEnabled,
    nudgeEnabled,
    sinkEnabled,
    memoryReviewEnabled:
      sinkEnabled &&
      memoryEnabled &&
      config.memoryEnabled &&
      settings.memoryMaintenanceMode === 'auto',
    skillReviewEnabled: sinkEnabled && skillEvolutionEnabled,
  };
}
