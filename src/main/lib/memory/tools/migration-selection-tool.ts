import * as z from 'zod';
import type { UtilityTool } from '#main/lib/agent-engines/model-gateway/utility-query.ts';
import { textResult, toInputSchema } from '#main/lib/host-tools/registry/tool-results.ts';

const selectionSchema = z.strictObject({ ids: z.array(z.string()).min(1) });

/**
 * Returns the tool with which a model chooses local entries while memory moves to the cloud: those to import, or
 * those to leave behind. The chosen ids are added to `selectedIds`.
 */
export function migrationSelectionTool(
  validIds: ReadonlySet<string>,
  selectedIds: Set<string>,
  importMode: boolean,
): UtilityTool {
  return {
    name: importMode ? 'import_new_entries' : 'skip_local_entries',
    description: importMode
      ? 'Select only independent new facts to import verbatim.'
      : 'Leave these local entries in the archive. All other local entries are imported unchanged.',
    inputSchema: toInputSchema(selectionSchema),
    execute: async (input) => {
      const { data } = selectionSchema.safeParse(input);
      if (!data?.ids.every((id) => validIds.has(id))) {
        const error = 'Use only IDs from localEntries.';
        return textResult(JSON.stringify({ success: false, error }));
      }
      for (const id of data.ids) selectedIds.add(id);
      return textResult(JSON.stringify({ success: true }));
    },
  };
}
