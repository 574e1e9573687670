import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import type { EngineLaunchConfig } from './engine-manifest.ts';

/** An engine that runs as a child process. */
export type ChildEngineId = Exclude<ModelExecutionHarness, 'dovri-cli'>;

/** Describes how an engine's program is started so that it speaks ACP. */
export interface EngineMode {
  engineId: ChildEngineId;
  engine: ChildEngineId;
  binaryName: string;
  /** The program does not speak ACP without these arguments. */
  args: readonly string[];
}

export const ENGINE_MODES: Readonly<Record<ChildEngineId, EngineMode>> = {
  vudivadaz: { engineId: 'vudivadaz', engine: 'vudivadaz', binaryName: 'nuvik-code', args: [] },
  opencode: { engineId: 'opencode', engine: 'opencode', binaryName: 'opencode', args: ['acp'] },
  codex: { engineId: 'codex', engine: 'codex', binaryName: 'codex-acp', args: [] },
  zid: { engineId: 'zid', engine: 'zid', binaryName: 'zid', args: [] },
};

export function findEngineMode(engineId: string): EngineMode | undefined {
  return Object.values(ENGINE_MODES).find((mode) => mode.engineId === engineId);
}

/** Adds the arguments that the engine needs. Throws if the configuration is for another engine. */
export function applyEngineRequiredArgumentBindings(
  engine: ChildEngineId,
  config: EngineLaunchConfig,
): EngineLaunchConfig {
  if (config.engineId !== engine) {
    throw new Error(`The launch configuration of ${config.engineId} cannot start ${engine}`);
  }
  const missing = ENGINE_MODES[engine].args.filter((argument) => !config.args.includes(argument));
  return { ...config, args: [...config.args, ...missing] };
}

export function withExeSuffix(name: string, platform: string = process.platform): string {
  return platform === 'win32' ? `${name}.exe` : name;
}
