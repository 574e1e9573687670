import { AppStructureError, requireRecordOf } from '../structure.ts';

export type AppActivation = 'onDemand' | 'startup';
export type AppRetention = 'idle' | 'resident';

/** When the Main of an application starts, and whether it stays. */
export interface AppMainRuntime {
  readonly scope: 'installation';
  readonly activation: AppActivation;
  readonly retention: AppRetention;
}

/** Returns the `runtime.main` of a manifest with its defaults. */
export function normalizeAppMainRuntime(value: unknown): AppMainRuntime {
  const main = requireRecordOf(value, ['scope', 'activation', 'retention'], 'runtime.main');
  const { scope, activation = 'onDemand', retention = 'idle' } = main;
  if (scope !== 'installation') {
    throw new AppStructureError('runtime.main.scope must be installation');
  }
  if (activation !== 'onDemand' && activation !== 'startup') {
    throw new AppStructureError('runtime.main.activation must be onDemand or startup');
  }
  if (retention !== 'idle' && retention !== 'resident') {
    throw new AppStructureError('runtime.main.retention must be idle or resident');
  }
  return Object.freeze({ scope, activation, retention });
}
