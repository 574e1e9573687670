import * as z from 'zod';
import type { ToolTitle } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { resolveExposedEndpoint } from '#platform/media-router/catalogue.ts';
import type { MediaEndpoint, MediaValues } from '#platform/media-router/endpoint.ts';
import { parseFlags } from '#platform/media-router/parameters.ts';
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
  const run = readRun(argv);
  if (!run) return { title: 'mediaModels', icon: 'image' };
  const { endpoint, prompt } = run;
  return {
    ...descriptions[endpoint.outputType],
    ...(endpoint.action === 'speech' && { title: 'makeSpeech' }),
    prompt,
  };
}

/** Returns the values that a command line of the router sets, by name, or the command line if it makes nothing. */
export function listRouterValues({ argv }: Record<string, unknown>): Record<string, unknown> {
  const { prompt, endpoint, flags, extra } = readRun(argv) ?? {};
  if (!endpoint) return { argv };
  const isPlain = Object.keys(extra ?? {}).length === 0;
  return { prompt, model: endpoint.modelId, ...flags, ...(!isPlain && { extra }) };
}

/** Returns undefined for a command that makes nothing, or that the router will refuse. */
function readRun(
  argv: unknown,
):
  | { endpoint: MediaEndpoint; prompt: unknown; flags: MediaValues; extra: MediaValues }
  | undefined {
  const [command, handle = '', ...flags] = z.array(z.string()).safeParse(argv).data ?? [];
  if (command !== 'run') return undefined;
  try {
    const values = parseFlags(flags);
    return { endpoint: resolveExposedEndpoint(handle), prompt: values.flags.prompt, ...values };
  } catch {
    return undefined;
  }
}
