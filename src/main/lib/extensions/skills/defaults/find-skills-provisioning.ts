import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { FindSkillsMode } from './find-skills-removal.ts';

interface Deps {
  getBuiltinFindSkillsMode: () => FindSkillsMode;
  /** Sets up the builtin defaults. Resolves to false if that failed. */
  initializeBuiltinDefaults: (getMode: () => FindSkillsMode) => Promise<boolean>;
  waitForBuiltinDefaults: () => Promise<void>;
  onRuntimeChange: (listener: () => void) => Dispose;
  onIdentityCalibrated: (listener: () => void) => Dispose;
  log: CategoryLogger;
}

/**
 * Sets up the builtin defaults now, and again whenever the product's profile or the identity changes whether
 * "find-skills" belongs to them. A failed run is repeated at the next change.
 */
export function startBuiltinFindSkillsProvisioning(deps: Deps): Dispose {
  const { getBuiltinFindSkillsMode: getMode, log } = deps;
  let started: FindSkillsMode | undefined;
  const run = async (): Promise<void> => {
    const mode = getMode();
    if (mode === started) {
      await deps.waitForBuiltinDefaults();
      return;
    }
    started = mode;
    const isDone = await deps.initializeBuiltinDefaults(getMode);
    if (!isDone && started === mode) started = undefined;
  };
  const trigger = (): void => {
    run().catch((error: unknown) => {
      log.warn('Failed to provision the builtin skills', { error: errorMessage(error) });
    });
  };
  const disposals = [deps.onRuntimeChange(trigger), deps.onIdentityCalibrated(trigger)];
  trigger();
  return () => disposeAll(disposals);
}
