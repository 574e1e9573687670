import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord } from '#shared/json.ts';
import { loadDovriDotEnv } from '../device-environment/device-environment.ts';
import { defineGate } from './gate.ts';
import { parseIfText } from './value-rules.ts';

const log = createCategoryLogger('FeatureGates');

const ENV_PLUGIN_MARKET_SOURCE = 'NUVIKWORK_PLUGIN_MARKET_SOURCE';
const modes = ['server', 'local'] as const;

type Mode = (typeof modes)[number];

/** Says where the plugin market reads its catalogue. */
interface PluginMarketSource {
  mode: Mode;
  fallbackToLocalOnServerError: boolean;
}

const DEFAULT_STATE: PluginMarketSource = { mode: 'server', fallbackToLocalOnServerError: true };

export const pluginMarketSourceGate = defineGate({
  key: 'plugin-market.source',
  defaultValue: DEFAULT_STATE,
  rule: parsePluginMarketSource,
  changeMessage: 'Plugin market source gate updated',
});

let environmentOverride: { mode: Mode | undefined } | undefined;

/** Returns the source in force. This device's environment wins over the service. */
export function getPluginMarketSource(): PluginMarketSource {
  environmentOverride ??= { mode: readEnvironmentOverride() };
  const state = pluginMarketSourceGate.get();
  return { ...state, mode: environmentOverride.mode ?? state.mode };
}

function parseMode(value: unknown): Mode | undefined {
  return modes.find((mode) => mode === value);
}

function parsePluginMarketSource(value: unknown): PluginMarketSource | undefined {
  const ignore = (problem: string, data?: object): undefined => {
    log.warn(`Plugin market source gate ${problem}, ignoring`, data);
  };
  const parsed = parseIfText(value);
  if (parsed === undefined) return ignore('payload is not valid JSON string');
  if (!isRecord(parsed)) return ignore('payload is not a valid object', { type: typeof parsed });
  const mode = parseMode(parsed.mode);
  if (!mode) return ignore('mode is invalid', { mode: parsed.mode });
  const { fallbackToLocalOnServerError } = parsed;
  return typeof fallbackToLocalOnServerError === 'boolean'
    ? { mode, fallbackToLocalOnServerError }
    : { ...DEFAULT_STATE, mode };
}

function readEnvironmentOverride(): Mode | undefined {
  const value =
    process.env[ENV_PLUGIN_MARKET_SOURCE] ?? loadDovriDotEnv()[ENV_PLUGIN_MARKET_SOURCE];
  if (value === undefined) return undefined;
  const mode = parseMode(value.trim());
  if (!mode) log.warn('Plugin market source env override is invalid, ignoring', { value });
  return mode;
}
