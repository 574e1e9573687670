import { buildMediaReadToolDefinitions } from '#main/lib/host-tools/media-read/media-read-tool.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { getMediaReadService, hasMediaModel } from './tool-models.ts';

/** Offers the tools that ask a model, until disposed. */
export function startModelTools(): Dispose {
  const registry = BuiltinToolRegistry.getInstance();
  const tools = buildMediaReadToolDefinitions({
    isEnabled: hasMediaModel,
    read: (question, call) => getMediaReadService().read(question, call),
  });
  const disposals = tools.map((tool) => registry.registerTool(tool));
  return () => disposeAll(disposals);
}
