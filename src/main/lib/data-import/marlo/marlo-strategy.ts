import { currentLanguage } from '#main/lib/desktop/current-language.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import type { MigrationSource } from '#shared/profile/plugin-kinds/migration-source.ts';
import { userDirectories } from '../sources/source-paths.ts';
import type { DataImportStrategy } from '../workflow/types.ts';
import { MarloTaskSourceReader } from './marlo-task-source-reader.ts';
import { findMarloSourceContext, isMarloInstalled } from './source-context.ts';

type MarloSource = Extract<MigrationSource, { method: 'marlo-local-data' }>;

/** Imports the tasks of Marlo. */
export function createMarloStrategy(
  directories = userDirectories(),
  platform: NodeJS.Platform = process.platform,
): DataImportStrategy<MarloSource> {
  return {
    isInstalled: () => isMarloInstalled(directories, platform),
    async open(_source, signal) {
      if (!(await isMarloInstalled(directories, platform))) return null;
      const context = await findMarloSourceContext(directories, signal);
      if (!context) return null;
      const t = createTranslator(currentLanguage.get);
      return new MarloTaskSourceReader({ context, t });
    },
  };
}
