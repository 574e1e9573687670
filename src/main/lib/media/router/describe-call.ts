import * as z from 'zod';
import type { ToolTitle } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { resolveExposedEndpoint } from '#platform/media-router/catalogue.ts';
import type { MediaEndpoint } from '#platform/media-router/endpoint.ts';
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

/** Returns undefined for a command that makes nothing, or that the router will refuse. */
function readRun(argv: unknown): { endpoint: MediaEndpoint; prompt: unknown } | undefined {
  const [command, handle = '', ...flags] = z.array(z.string()).safeParse(argv).data ?? [];
  if (command !== 'run') return undefined;
  try {
    return { endpoint: resolveExposedEndpoint(handle), prompt: parseFlags(flags).flags.prompt };
  } catch {
    return undefined;
  }
}
