import * as z from 'zod';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import type { RuntimeCompatibilityEntry } from '../plugin-catalog.ts';

const registrySchema = z.object({
  version: z.literal(1),
  plugins: z.array(
    z.object({
      name: z.string(),
      folderName: z.string(),
      path: z.string(),
      enabled: z.boolean(),
    }),
  ),
});

/** Keeps the list of installed plugins that the plugin command line reads. */
export class PluginCliInstalls {
  readonly #file: JsonStateFile<z.infer<typeof registrySchema>>;

  constructor({ file }: { file: string }) {
    this.#file = new JsonStateFile({
      file,
      schema: registrySchema,
      initial: () => ({ version: 1, plugins: [] }),
    });
  }

  async synchronize(installed: readonly RuntimeCompatibilityEntry[]): Promise<void> {
    const plugins = installed.map(({ folderName, packageName, path, disabled }) => ({
      name: packageName ?? folderName,
      folderName,
      path,
      enabled: !disabled,
    }));
    await this.#file.update(() => ({ version: 1, plugins }));
  }
}
