import { currentLanguage } from '#main/lib/desktop/current-language.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import {
  type HalvoSource,
  resolveHalvoSourcePaths,
  userDirectories,
} from '../sources/source-paths.ts';
import type { DataImportStrategy } from '../workflow/types.ts';
import { findHalvoDataRoot } from './data-root.ts';
import { HalvoTaskSourceReader } from './halvo-task-source-reader.ts';

/** Imports the tasks and schedules of Halvo. */
export function createHalvoStrategy(
  directories = userDirectories(),
): DataImportStrategy<HalvoSource> {
  return {
    isInstalled: async (source) => Boolean(await findHalvoDataRoot(source, directories)),
    async open(source) {
      const root = await findHalvoDataRoot(source, directories);
      if (!root) return null;
      return new HalvoTaskSourceReader({
        source,
        // Both editions can read the same folder, whose tasks must not come twice.
        sourceInstance: `halvo:${sha256Hex(root.dataRoot)}`,
        root,
        paths: resolveHalvoSourcePaths(source, directories, root.dataRoot),
        timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
        t: createTranslator(currentLanguage.get),
      });
    },
  };
}
