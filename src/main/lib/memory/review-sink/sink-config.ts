import { addGateFeature, registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { AWARENESS_SINK_DEFAULTS } from '#shared/profile/manifest/feature-defaults.ts';
import { deepFreeze } from '#shared/profile/merge.ts';
import { awarenessSinkConfigOverrideSchema } from '#shared/profile/schema/standalone.ts';

export interface AwarenessSinkConfig {
  schemaVersion: 1;
  overrideEnabled: boolean;
  sinkEnabled: boolean;
  memoryEnabled: boolean;
  scoring: Record<keyof typeof AWARENESS_SINK_DEFAULTS.scoring, number>;
  skillReviewIntervalMs: number;
}

type ConfigOverride = Partial<Omit<AwarenessSinkConfig, 'scoring'>> & {
  scoring?: Partial<AwarenessSinkConfig['scoring']>;
};

const ENV_PREFIX = 'NUVIKWORK_AWARENESS_';
const SINK_ENV = `${ENV_PREFIX}SINK_ENABLED`;
const MEMORY_ENV = `${ENV_PREFIX}MEMORY_ENABLED`;
const INTERVAL_ENV = `${ENV_PREFIX}SKILL_REVIEW_INTERVAL_MS`;
const SCORE_ENV_NAMES: Record<keyof AwarenessSinkConfig['scoring'], string> = {
  reviewThreshold: 'REVIEW_THRESHOLD',
  textLengthUnit: 'TEXT_LENGTH_UNIT',
  textLengthCap: 'TEXT_LENGTH_CAP',
  toolCountUnit: 'TOOL_COUNT_UNIT',
  toolCountCap: 'TOOL_COUNT_CAP',
  toolDiversityThreshold: 'TOOL_DIVERSITY_THRESHOLD',
  toolDiversityCap: 'TOOL_DIVERSITY_CAP',
  turnScore: 'TURN_SCORE',
};
const scoreEnvironment = Object.entries(SCORE_ENV_NAMES).map(
  ([key, name]) => [key as keyof typeof SCORE_ENV_NAMES, ENV_PREFIX + name] as const,
);

const log = createCategoryLogger('AwarenessSink');
let remoteOverride: ConfigOverride | null = null;

/** Follows the server's configuration of the reviews. */
export function followSinkConfig(): Dispose {
  return addGateFeature(() =>
    registerFeatureGate({
      key: 'agent.awareness-sink.config',
      dispatchDeletedAsNull: true,
      onChange: applyRemoteConfig,
    }),
  );
}

/** Takes over a configuration, or returns to the profile's for null. An invalid one changes nothing. */
export function applyRemoteConfig(value: unknown): void {
  if (value === null || value === undefined) {
    remoteOverride = null;
    log.info('Awareness sink config reset to baseline');
    return;
  }
  try {
    const document: unknown = typeof value === 'string' ? JSON.parse(value) : value;
    remoteOverride = deepFreeze(awarenessSinkConfigOverrideSchema.parse(document));
    log.info('Awareness sink config received for new runtimes', { ...getAwarenessSinkConfig() });
  } catch (error) {
    log.warn('Invalid awareness sink config, keeping last valid snapshot', {
      error: errorMessage(error),
    });
  }
}

/** Returns the profile's configuration with the server's changes, if these are switched on. */
export function getAwarenessSinkConfig(): AwarenessSinkConfig {
  const baseline = merge(AWARENESS_SINK_DEFAULTS, AppProfile.agent.awarenessSinkConfig() ?? {});
  return remoteOverride?.overrideEnabled ? merge(baseline, remoteOverride) : baseline;
}

/** Returns the environment for an engine that is about to start, with the parameters for scoring its turns. */
export function buildAwarenessSinkRuntimeEnv(
  baseEnvironment: Readonly<NodeJS.ProcessEnv>,
  { subChatId }: { subChatId: string },
): NodeJS.ProcessEnv {
  const environment = { ...baseEnvironment };
  const { overrideEnabled, scoring, skillReviewIntervalMs } = getAwarenessSinkConfig();
  if (overrideEnabled) {
    for (const [key, name] of scoreEnvironment) environment[name] = String(scoring[key]);
    environment[INTERVAL_ENV] = String(skillReviewIntervalMs);
    // The host reviews the turns, so the engine must not do it too.
    environment[SINK_ENV] = '0';
    environment[MEMORY_ENV] = '0';
  }
  const names = [SINK_ENV, MEMORY_ENV, ...scoreEnvironment.map(([, name]) => name), INTERVAL_ENV];
  const parameters = Object.fromEntries(
    names.flatMap((name) => (environment[name] === undefined ? [] : [[name, environment[name]]])),
  );
  log.info('Awareness sink parameters captured for new runtime', {
    configId: sha256Hex(JSON.stringify(parameters)).slice(0, 12),
    subChatId,
    overrideEnabled,
    parameters,
  });
  return environment;
}

function merge(base: AwarenessSinkConfig, changes: ConfigOverride): AwarenessSinkConfig {
  return { ...base, ...changes, scoring: { ...base.scoring, ...changes.scoring } };
}
