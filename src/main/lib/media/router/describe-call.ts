import type { ToolTitle } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { listExposedEndpoints } from '#platform/media-router/catalogue.ts';
import { handleOf } from '#platform/media-router/endpoint.ts';
import type { ToolIcon } from '#shared/mcp/tool-display.ts';

interface RouterCall {
  title: ToolTitle;
  icon: ToolIcon;
  prompt?: unknown;
}

const descriptions = {
  image: { title: 'makeImage', icon: 'image' },
  video: { title: 'makeVideo', icon: 'film' },
  audio: { title: 'makeMusic', icon: 'music' },
} as const;

/** Says what a command line of the router makes, and from which words. */
export function describeRouterCall({ argv }: Record<string, unknown>): RouterCall {
  const [command, handle, ...flags] = Array.isArray(argv) ? (argv as unknown[]) : [];
  const endpoint = listExposedEndpoints().find(
    (each) => each.modelId === handle || handleOf(each) === handle,
  );
  if (command !== 'run' || !endpoint) return { title: 'mediaModels', icon: 'image' };
  const position = flags.indexOf('--prompt');
  const prompt = position < 0 ? undefined : flags[position + 1];
  return {
    ...descriptions[endpoint.outputType],
    ...(endpoint.action === 'speech' && { title: 'makeSpeech' }),
    prompt,
  };
}
