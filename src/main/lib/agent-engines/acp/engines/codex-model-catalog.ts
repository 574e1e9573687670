import type { EngineModelEndpoint } from '../../events/engine-session.ts';

/** Matches the models that Codex may have a description of, with or without a provider's prefix. */
const knownModelPattern = /(?:^|\/)(?:gpt-|codex-|o\d)/;

/**
 * Returns a catalogue that replaces Codex's description of the model, or undefined if it has none. Its own would
 * hide the host's tools behind a search or a script, and offer `apply_patch`, whose refusal ends the turn.
 */
export function buildCodexModelCatalog(model: EngineModelEndpoint): object | undefined {
  const { modelId, contextWindow, supportsImages } = model;
  if (!knownModelPattern.test(modelId)) return undefined;
  const description = {
    slug: modelId,
    display_name: modelId,
    description: null,
    base_instructions: 'Follow the developer message, and use only the tools that you are given.',
    supported_reasoning_levels: ['low', 'medium', 'high'].map((effort) => ({
      effort,
      description: effort,
    })),
    shell_type: 'unified_exec',
    apply_patch_tool_type: null,
    experimental_supported_tools: [],
    visibility: 'list',
    supported_in_api: true,
    priority: 0,
    support_verbosity: false,
    truncation_policy: { mode: 'tokens', limit: 10_000 },
    context_window: contextWindow,
    input_modalities: supportsImages ? ['text', 'image'] : ['text'],
  };
  return { models: [description] };
}
