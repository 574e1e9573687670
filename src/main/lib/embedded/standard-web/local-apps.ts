import {
  readStandardWebLocalApps,
  type StandardWebLocalApps,
} from '#main/lib/in-app-browser/links/local-apps.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';

let localApps: StandardWebLocalApps | undefined;

/** Returns the pages that a developer has named on the command line. None is used if one of them is invalid. */
export function getLocalApps(): StandardWebLocalApps {
  return (localApps ??= readLocalApps());
}

function readLocalApps(): StandardWebLocalApps {
  try {
    return readStandardWebLocalApps(process.argv);
  } catch (error) {
    const log = createCategoryLogger('StandardWeb');
    log.error('Failed to read the local business pages', { error: errorMessage(error) });
    return { acceptance: [], registrations: [], manifests: [], origins: [] };
  }
}
