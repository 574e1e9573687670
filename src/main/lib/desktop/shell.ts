import path from 'node:path';
import { readAddressMap } from '#main/lib/network/transport/address-map.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { resolveLocalIdentitySourcePath } from '#main/lib/data/paths/source-directories.ts';
import type { Shell } from '#platform/shell/api.ts';
import { createShell } from '#platform/shell/shell.ts';
import { resolveProductDisplayName } from '#shared/profile/product.ts';
import { currentLanguage } from './current-language.ts';
import { initGpuGuard } from './gpu/gpu-guard.ts';
import { pagePolicy } from './page-policy.ts';
import { getPreferredSystemLanguages } from './system-languages.ts';

let shell: Shell | undefined;

/** Returns the desktop shell of this process. */
export function getShell(): Shell {
  shell ??= createShell({
    id: 'nuvikwork',
    dataDirectory: resolveLocalIdentitySourcePath(),
    pagesDirectory: path.join(applicationDirectory(), 'dist/renderer'),
    pagePolicy,
    language: currentLanguage.get,
    // Linux distributions install browsers without their translations, which then take every user for an English one.
    systemLanguages: () => (process.platform === 'linux' ? getPreferredSystemLanguages() : []),
    name: () => resolveProductDisplayName(currentLanguage.get()),
    canUseGpu: () => initGpuGuard(),
    log: createCategoryLogger('Shell'),
    readAddressMap: () => readAddressMap(process.env),
  });
  return shell;
}
