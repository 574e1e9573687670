import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import {
  type BuiltinTool,
  defineBuiltinTool,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { everybody, noSubject } from '#main/lib/host-tools/registry/tool-declaration.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { textResult } from '#main/lib/host-tools/registry/tool-results.ts';
import { listExposedEndpoints } from '#platform/media-router/catalogue.ts';
import type { MediaValues } from '#platform/media-router/endpoint.ts';
import { ARTIFACT_PUBLICATION_META_KEY } from '#shared/artifacts/publications.ts';
import { errorMessage } from '#shared/errors.ts';
import { isManagedEndpointAvailable, kindOf, type MediaKind } from './capabilities.ts';
import type { MediaGenerationContext } from './context.ts';
import { isTransient, MediaGenerationGatewayError, MediaSubmissionError } from './errors.ts';
import { type MediaGenerationService, mediaTaskToolName } from './media-generation-service.ts';
import { buildMediaRequest, type IsOffered } from './requests.ts';
import { deliverySchema } from './results/delivery.ts';
import type { MediaRouterBundle } from './router/bundle.ts';
import { describeRouterCall, listRouterValues } from './router/describe-call.ts';
import { loadRouterInput } from './router/router-input.ts';

interface Deps {
  service: MediaGenerationService;
  /** Lists the routes that the service can serve. A tool is offered only if one of them is its own. */
  listRoutes: () => Promise<readonly string[]>;
  getRouter: () => Promise<MediaRouterBundle>;
  createContext: (call: HostToolCall) => MediaGenerationContext;
}

type Handler<Input> = (input: Input, context: MediaGenerationContext) => Promise<unknown>;

const text = z.string().optional();
const reference = z.string().describe('A path in the task’s folders, or an HTTPS URL');
/** An option that is left out in silence would make another result than the one that was asked for. */
const common = deliverySchema.strict().extend({
  prompt: z.string(),
  model: text.describe('Leave it out to choose automatically'),
});

const generationSchemas: Record<MediaKind, z.ZodType<MediaValues>> = {
  image: common.extend({
    images: z.array(reference).optional().describe('The images to edit'),
    mask_image: reference.optional(),
    size: text.describe('Such as "1024x1024", "1536x1024" or "1024x1536"'),
    quality: text,
    aspect_ratio: text,
    resolution: text,
    output_count: z.int().optional(),
    output_format: text,
    web_search: z.boolean().optional(),
  }),
  video: common.extend({
    image: reference.optional().describe('The first frame'),
    last_frame_image: reference.optional(),
    images: z.array(reference).optional().describe('Reference images'),
    resolution: text,
    aspect_ratio: text,
    duration: z.int().optional().describe('In seconds'),
    generate_audio: z.boolean().optional(),
  }),
  music: common.extend({
    lyrics_prompt: text,
    lyrics_optimizer: z.boolean().optional(),
    audio_format: text,
  }),
};

const taskSchema = z.object({ action: z.enum(['wait', 'status', 'cancel']), task_id: z.string() });
const routerSchema = z.object({
  argv: z
    .array(z.string())
    .optional()
    .describe('Such as ["list"], ["params", HANDLE] or ["run", HANDLE, "--prompt", …]'),
  argv_file: text.describe('The absolute path of a JSON file that holds a long "run" command line'),
  argv_file_sha256: text,
});

/** The router's commands that make and change nothing. */
const lookups: readonly unknown[] = ['list', 'params', 'status'];

const mediaTitles = { image: 'makeImage', video: 'makeVideo', music: 'makeMusic' } as const;
const mediaIcons = { image: 'image', video: 'film', music: 'music' } as const;

export function createMediaTools(deps: Deps): BuiltinTool[] {
  const { service } = deps;
  const findOffer = async (): Promise<IsOffered> => {
    const routes = await deps.listRoutes();
    return (endpoint) => routes.includes(endpoint.apiPath) && isManagedEndpointAvailable(endpoint);
  };
  const listOffered = async () => listExposedEndpoints().filter(await findOffer());
  const isAnyOffered = async (): Promise<boolean> => (await listOffered()).length > 0;
  const handle = <Input>(handler: Handler<Input>) => createRun(handler, deps.createContext);

  const generate = (kind: MediaKind): BuiltinTool =>
    defineBuiltinTool({
      name: `nuvikwork_${kind}_generate`,
      title: mediaTitles[kind],
      icon: mediaIcons[kind],
      subject: ({ prompt }) => prompt,
      audience: everybody,
      needsApproval: true,
      usesOwnersAccount: true,
      description: `Starts generating ${kind === 'image' ? 'or editing an image' : kind}. Then call ${mediaTaskToolName} to get the files.`,
      input: generationSchemas[kind],
      // Speech counts as music for the capabilities, but only the router offers it.
      isVisible: async () =>
        (await listOffered()).some((each) => kindOf(each) === kind && each.action !== 'speech'),
      run: handle(async (input: MediaValues, context) => {
        const isOffered = await findOffer();
        return service.submit(() => buildMediaRequest(kind, input, isOffered), input, context);
      }),
    });
  const task = defineBuiltinTool({
    name: mediaTaskToolName,
    title: 'awaitMedia',
    icon: 'image',
    subject: noSubject,
    audience: everybody,
    // The generation has been approved already, and this only adds its outputs under new names.
    needsApproval: false,
    description:
      'Waits for a media task and saves its outputs in the task’s folder, reads its state, or cancels it.',
    input: taskSchema,
    isVisible: isAnyOffered,
    run: handle(({ action, task_id: id }: z.infer<typeof taskSchema>, context) => {
      if (action === 'wait') return service.waitForTask(id, context);
      return action === 'cancel' ? service.cancelTask(id, context) : service.getTask(id, context);
    }),
  });
  const router = defineBuiltinTool({
    name: 'nuvikwork_media_router',
    title: (input) => describeRouterCall(input).title,
    icon: (input) => describeRouterCall(input).icon,
    subject: (input) => describeRouterCall(input).prompt,
    listInput: listRouterValues,
    audience: everybody,
    needsApproval: ({ argv = [] }) => !lookups.includes(argv[0]),
    usesOwnersAccount: true,
    description:
      'Runs nuvikwork-router, which reaches every media model, including speech. Start with ["list"].',
    input: routerSchema,
    resolveInput: async (input, call) => ({
      argv: await loadRouterInput(input, service.accessFor(deps.createContext(call))),
    }),
    isVisible: isAnyOffered,
    run: handle(async (input: z.infer<typeof routerSchema>, context) => {
      const argv = await loadRouterInput(input, service.accessFor(context));
      return (await deps.getRouter()).execute(argv, {
        isAvailable: await findOffer(),
        submit: (endpoint, body, delivery) =>
          service.submit(() => ({ endpoint, body }), delivery, context),
        status: (id) => service.getTask(id, context),
        cancel: (id) => service.cancelTask(id, context),
      });
    }),
  });
  return [generate('image'), generate('video'), generate('music'), task, router];
}

/** Returns a tool's function, which also answers with failures. */
function createRun<Input>(
  handler: Handler<Input>,
  createContext: Deps['createContext'],
): (input: Input, call: HostToolCall) => Promise<CallToolResult> {
  return async (input, call) => {
    try {
      return toResult(await handler(input, createContext(call)));
    } catch (error) {
      return toResult(describeFailure(error));
    }
  };
}

/** The files of a result become cards in the conversation. */
function toResult(result: unknown): CallToolResult {
  const { success, files } = result as { success?: boolean; files?: string[] };
  const publication = files && { version: 1, artifacts: files.map((uri) => ({ uri })) };
  return {
    ...textResult(JSON.stringify(result)),
    isError: success === false,
    ...(publication && { _meta: { [ARTIFACT_PUBLICATION_META_KEY]: publication } }),
  };
}

function describeFailure(error: unknown): MediaValues {
  const failure = { success: false, error: errorMessage(error), retryable: isTransient(error) };
  if (error instanceof MediaSubmissionError) {
    const { taskId, state, status, upstreamError } = error.failure;
    return {
      ...failure,
      task_id: taskId,
      state,
      http_status: status,
      upstream_error: upstreamError,
    };
  }
  if (!(error instanceof MediaGenerationGatewayError)) return failure;
  const { retryable, businessCode, details } = error;
  return { ...failure, retryable, terminal: !retryable, error_code: businessCode, details };
}
