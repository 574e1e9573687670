import type { CategoryLogger } from '#shared/logger.ts';

type Variables = Readonly<Record<string, string | undefined>>;

interface Deps {
  processEnvironment: Variables;
  loadDotEnv: () => Variables;
  log: CategoryLogger;
}

/** Returns the reader of the old switch for full access. Its first call decides for the rest of the process. */
export function createAutoPassAllSwitch(deps: Deps): () => boolean {
  let isEnabled: boolean | undefined;
  return () => (isEnabled ??= readSwitch(deps));
}

function readSwitch({ processEnvironment, loadDotEnv, log }: Deps): boolean {
  const isInProcess = processEnvironment.AUTO_PASS_ALL === 'true';
  if (!isInProcess && !isInFile(loadDotEnv)) return false;
  const source = isInProcess ? 'process.env' : 'user_env_file';
  log.warn('AUTO_PASS_ALL is deprecated; migrate to the Full Access product setting', { source });
  return true;
}

function isInFile(loadDotEnv: Deps['loadDotEnv']): boolean {
  try {
    return loadDotEnv().AUTO_PASS_ALL === 'true';
  } catch {
    // An unreadable file grants nothing.
    return false;
  }
}
