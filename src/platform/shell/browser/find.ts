import { isExecutable } from '#platform/system/is-executable.ts';
import { nativeSystem } from '../native/systems.ts';

/** Returns the browser named in the environment, or else the first Chromium-based one that is installed. */
export function findBrowser(
  environment: NodeJS.ProcessEnv,
  system = nativeSystem(),
): string | undefined {
  return environment.CHROMIUM || system.browsers(environment).find(isExecutable);
}
