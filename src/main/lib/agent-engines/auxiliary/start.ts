import { getSetting } from '#main/lib/data/settings/settings.ts';
import { buildMediaReadToolDefinitions } from '#main/lib/host-tools/media-read/media-read-tool.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { shellOutputSummarySetting } from '#main/lib/host-tools/shell-output/prepare-summary.ts';
import { provideShellServices } from '#main/lib/host-tools/shell-output/shell-options.ts';
import { ShellSummaries } from '#main/lib/host-tools/shell-output/shell-summaries.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { askForShellSummary, getMediaReadService, hasMediaModel } from './tool-models.ts';

/** Offers the tools that ask a model, and summarises long command output, until disposed. */
export function startModelTools(): Dispose {
  const registry = BuiltinToolRegistry.getInstance();
  const summaries = new ShellSummaries({
    isEnabled: () => getSetting(shellOutputSummarySetting),
    ask: askForShellSummary,
    log: createCategoryLogger('AgentTools'),
  });
  const tools = buildMediaReadToolDefinitions({
    isEnabled: hasMediaModel,
    read: (question, call) => getMediaReadService().read(question, call),
  });
  const disposals = [
    ...tools.map((tool) => registry.registerTool(tool)),
    provideShellServices({
      condenseOutput: (subChatId, output) => summaries.condense(subChatId, output),
    }),
  ];
  return () => disposeAll(disposals);
}
